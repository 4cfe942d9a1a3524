export { install } from './internal/install.ts';
export { ResourceBusyError } from './internal/run-scheduler.ts';
export { loadWorkloadImageKey } from './workload-image-key.ts';
