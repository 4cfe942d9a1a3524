import { createRoot } from 'react-dom/client';
import { MemoryRouter } from 'react-router';
import { PhonePage } from './phone-page.tsx';
import { RemoteAccessIndicator } from './remote-access-indicator.tsx';

/** Puts the phone page and its indicator in the place of the page. `platform` is whatever the test calls so. */
export function showPhonePage(): void {
  const host = document.createElement('div');
  host.className = 'window';
  document.body.replaceChildren(host);
  createRoot(host).render(
    <MemoryRouter>
      <header className="title-bar">
        <span className="space" />
        <RemoteAccessIndicator />
      </header>
      <main className="page view">
        <PhonePage />
      </main>
    </MemoryRouter>,
  );
}
