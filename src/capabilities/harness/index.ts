export { ResourceBusyError } from './internal/agent-runs/run-scheduler.ts';
export type { ModelSource } from './internal/agent-runs/workload-session-feature.ts';
export { AppExecutionService } from './internal/app-runs/app-execution-service.ts';
export { executionEntries } from './internal/app-runs/execution-entries.ts';
export type { HostTool } from './internal/app-runs/host-tools.ts';
export { install } from './internal/install.ts';
export { VfsSkillSource } from './internal/skills/vfs-skill-source.ts';
export { loadToolkit } from './internal/toolkit/toolkit.ts';
export { loadWorkloadImageKey } from './workload-image-key.ts';
