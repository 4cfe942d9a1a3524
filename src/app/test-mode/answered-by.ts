import type { Models } from '@earendil-works/pi-ai';
import type { ModelSource } from '../../capabilities/harness/index.ts';

/** The same models, except that each of their answers is made here. */
export function answeredBy(inner: ModelSource, streamSimple: Models['streamSimple']): ModelSource {
  return {
    async resolve(ref) {
      const selection = await inner.resolve(ref);
      return { ...selection, models: Object.assign(Object.create(selection.models), { streamSimple }) };
    },
    workloadModels: () => inner.workloadModels(),
  };
}
