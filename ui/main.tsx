import '@fontsource-variable/dm-sans/standard.css';
import '@fontsource-variable/dm-sans/standard-italic.css';
import '@fontsource-variable/geist-mono';
import '@fontsource/archivo-black';
import './styles/index.css';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <main className="welcome">
      <h1>Zivra</h1>
    </main>
  </StrictMode>,
);
