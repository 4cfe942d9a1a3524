export type { SandboxFailure, SandboxHandle, SandboxOptions } from './internal/contract.ts';
