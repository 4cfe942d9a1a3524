export { AppExecutionService } from './internal/app-execution-service.ts';
export { executionEntries } from './internal/execution-entries.ts';
export type { HostTool } from './internal/host-tools.ts';
export { install } from './internal/install.ts';
export { ResourceBusyError } from './internal/run-scheduler.ts';
export { VfsSkillSource } from './internal/vfs-skill-source.ts';
export type { ModelSource } from './internal/workload-session-feature.ts';
export { loadWorkloadImageKey } from './workload-image-key.ts';
