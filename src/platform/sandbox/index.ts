export type { SandboxFailure, SandboxHandle, SandboxOptions } from './internal/contract.ts';
export { SandboxService } from './internal/sandbox-service.ts';
