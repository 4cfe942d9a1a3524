export { wireAppTestMode } from './app-test-mode.ts';
export { createOfflineModelSource } from './offline-model-source.ts';
