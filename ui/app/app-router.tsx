import { createBrowserRouter, type RouteObject, redirect } from 'react-router';
import { OnboardingGate } from './onboarding-gate.tsx';
import { UnbuiltPage } from './unbuilt-page.tsx';

const to = (path: string): Pick<RouteObject, 'loader'> => ({ loader: () => redirect(path) });

const screens: RouteObject[] = [
  { path: '/', ...to('/chat') },
  { path: '/apps', element: <UnbuiltPage name="The list of apps" /> },
  { path: '/apps/scripts', element: <UnbuiltPage name="The list of functions" /> },
  { path: '/apps/marketplace', element: <UnbuiltPage name="The marketplace" /> },
  { path: '/apps/:appId', element: <UnbuiltPage name="This page" /> },
  { path: '/apps/:appId/:view', element: null }, // the shell itself shows the views of apps
  { path: '/chat', element: <UnbuiltPage name="Chat" /> },
  { path: '/chat/:conversationId', element: <UnbuiltPage name="Chat" /> },
  { path: '/phone-chat', ...to('/chat') },
  { path: '/profile', ...to('/apps/profile/main') },
  { path: '/settings', element: <UnbuiltPage name="The settings page" /> },
  { path: '/remote-access', element: <UnbuiltPage name="The phone page" /> },
  { path: '/access/*', element: <UnbuiltPage name="The access page" /> },
  { path: '*', ...to('/') },
];

export const appRouter = createBrowserRouter([{ element: <OnboardingGate />, children: screens }]);
