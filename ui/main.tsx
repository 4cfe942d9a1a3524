import '@fontsource-variable/dm-sans/standard.css';
import '@fontsource-variable/dm-sans/standard-italic.css';
import '@fontsource-variable/geist-mono';
import '@fontsource/archivo-black';
import './styles/index.css';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { RouterProvider } from 'react-router/dom';
import { appRouter } from './app/app-router.tsx';
import { startTheme } from './app/settings-store.ts';
import { MotionRoot } from './kit/index.ts';
import { holdsUnsavedEdit } from './workspace/unsaved-edits.ts';

startTheme();
addEventListener('beforeunload', (event) => holdsUnsavedEdit() && event.preventDefault());
// Otherwise the engine asks for it only with the first text, which would then change its shape before the user's eyes.
void document.fonts.load('1em "DM Sans Variable"');

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <MotionRoot>
      <RouterProvider router={appRouter} />
    </MotionRoot>
  </StrictMode>,
);
