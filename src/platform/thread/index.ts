export { doJobs, WorkThread } from './internal/work-thread.ts';
