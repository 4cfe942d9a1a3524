import { createBrowserRouter, Navigate, type RouteObject } from 'react-router';
import { ChatPage } from '../chat/chat-page.tsx';
import { ChatRedirect } from '../chat/chat-redirect.tsx';
import { AppShell } from '../shell/app-shell.tsx';
import { FailedPage } from './failed-page.tsx';
import { OnboardingGate } from './onboarding-gate.tsx';
import { UnbuiltPage } from './unbuilt-page.tsx';

const screens: RouteObject[] = [
  { path: '/', element: <Navigate to="/chat" replace /> },
  { path: '/chat', element: <ChatRedirect /> },
  { path: '/chat/:conversationId', element: <ChatPage /> },
  { path: '/phone-chat', element: <Navigate to="/chat" replace /> },
  { path: '/apps', element: <UnbuiltPage name="The list of apps" /> },
  { path: '/apps/scripts', element: <UnbuiltPage name="The list of functions" /> },
  { path: '/apps/marketplace', element: <UnbuiltPage name="The marketplace" /> },
  { path: '/apps/:appId', element: <UnbuiltPage name="The page of an app" /> },
  { path: '/apps/:appId/:view', element: null }, // the shell itself shows the views of apps
  { path: '/profile', element: <Navigate to="/apps/profile/main" replace /> },
  { path: '/settings', element: <UnbuiltPage name="The settings page" /> },
  { path: '/remote-access', element: <UnbuiltPage name="The phone page" /> },
  { path: '/access', element: <Navigate to="/access/resources" replace /> },
  { path: '/access/*', element: <UnbuiltPage name="The access page" /> },
  { path: '*', element: <Navigate to="/" replace /> },
];

export const appRouter = createBrowserRouter([
  {
    element: <OnboardingGate />,
    errorElement: <FailedPage />,
    children: [{ element: <AppShell />, children: [{ errorElement: <FailedPage />, children: screens }] }],
  },
]);
