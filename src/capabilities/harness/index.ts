export { loadWorkloadImageKey } from './workload-image-key.ts';
