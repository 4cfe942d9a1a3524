import '@fontsource-variable/dm-sans';
import './styles/tokens.css';
import './styles/base.css';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <main className="welcome">
      <h1>Zivra</h1>
    </main>
  </StrictMode>,
);
