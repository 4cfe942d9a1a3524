export { doJobs, type Jobs, WorkThread } from './internal/work-thread.ts';
