export { wireAppTestMode } from './app-test-mode.ts';
export { createEchoModelSource } from './echo-model-source.ts';
