import type { ModelSource } from '../../capabilities/harness/index.ts';
import { createDemoModelSource } from './demo-model-source.ts';
import { createEchoModelSource } from './echo-model-source.ts';

const ECHO = { delayMs: 400, fail: false, platformTools: true, phoneChatTools: true };

/** What answers in place of the AI providers: the echo that tests expect, or the assistant that people meet in the demo. */
export function createOfflineModelSource(inner: ModelSource): ModelSource {
  return process.env.ZIVRA_TEST_MODEL === 'demo' ? createDemoModelSource(inner) : createEchoModelSource(inner, ECHO);
}
