const MANAGE = { connector: 'schedules', action: 'schedules.manage', label: 'Manage schedules' };
const RUN = { connector: 'scripts', action: 'scripts.run', label: 'Run scripts' };

/**
 * What the app that made a schedule must be allowed on the app whose runs it starts. To be asked first does not suffice,
 * since nobody may be there.
 */
export function actionsToSchedule(appId: string, creatorAppId: string | null) {
  return creatorAppId === appId ? [MANAGE] : [MANAGE, RUN]; // an app's own scripts are its own to start
}
