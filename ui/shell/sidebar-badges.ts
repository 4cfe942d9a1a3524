import { createStore } from 'zustand/vanilla';

type Badge = 'profile';

/** The dots beside items of the sidebar. */
export const SidebarBadgeStore = createStore<Partial<Record<Badge, boolean>>>(() => ({}));

export const setSidebarBadge = (key: Badge, flag: boolean) => SidebarBadgeStore.setState({ [key]: flag });
