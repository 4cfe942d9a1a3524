/*
 * Maps the addresses of the interface to its screens and creates the browser router. The chat
 * screens are imported at once, while the pages given as lazy load on the first visit. Each screen
 * sits inside OnboardingGate and then AppShell, so it is drawn only when both let it through.
 */
import { createBrowserRouter, Navigate, type RouteObject } from 'react-router';
import { ChatPage } from '../chat/chat-page.tsx';
import { ChatRedirect } from '../chat/chat-redirect.tsx';
import { AppShell } from '../shell/app-shell.tsx';
import { FailedPage } from './failed-page.tsx';
import { OnboardingGate } from './onboarding-gate.tsx';

const screens: RouteObject[] = [
  { path: '/', element: <Navigate to="/chat" replace /> },
  { path: '/chat', element: <ChatRedirect isLeft={isChatLeft} /> },
  { path: '/chat/:conversationId', element: <ChatPage /> },
  { path: '/phone-chat', element: <Navigate to="/chat" replace /> },
  { path: '/apps', lazy: async () => ({ Component: (await import('../apps/apps-page.tsx')).AppsPage }) },
  {
    path: '/apps/scripts',
    lazy: async () => ({ Component: (await import('../functions/app-scripts-page.tsx')).AppScriptsPage }),
  },
  {
    path: '/apps/marketplace',
    lazy: async () => ({ Component: (await import('../marketplace/marketplace-page.tsx')).MarketplacePage }),
  },
  {
    path: '/apps/:appId',
    // React Router ranks fixed segments above parameters, so /apps/scripts and /apps/marketplace
    // win over this route whatever their order. An app with one of these ids would not get its
    // details page here.
    lazy: async () => ({ Component: (await import('../apps/app-details-page.tsx')).AppDetailsPage }),
  },
  { path: '/apps/:appId/:view', element: null }, // the shell itself shows the views of apps
  { path: '/profile', element: <Navigate to="/apps/profile/main" replace /> },
  {
    path: '/settings',
    lazy: async () => ({ Component: (await import('../settings/settings-page.tsx')).SettingsPage }),
  },
  { path: '/remote-access', lazy: async () => ({ Component: (await import('../remote/phone-page.tsx')).PhonePage }) },
  { path: '/access', element: <Navigate to="/access/resources" replace /> },
  { path: '/access/*', lazy: async () => ({ Component: (await import('../access/access-page.tsx')).AccessPage }) },
  { path: '*', element: <Navigate to="/" replace /> },
];

/** The page on the screen learns of it later: the next one may have to load first. */
function isChatLeft(): boolean {
  // Reads the router that is declared below, so it may run only after this module has loaded. The
  // routes above pass the function on without calling it.
  const { location, navigation } = appRouter.state;
  return location.pathname !== '/chat' || navigation.state !== 'idle';
}

/**
 * There are two error levels. A screen that throws is replaced inside the shell, which stays
 * usable, while a failure of the shell or the gate replaces the whole window content.
 */
export const appRouter = createBrowserRouter([
  {
    element: <OnboardingGate />,
    errorElement: <FailedPage />,
    children: [{ element: <AppShell />, children: [{ errorElement: <FailedPage />, children: screens }] }],
  },
]);
