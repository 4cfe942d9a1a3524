/**
 * Loaded into the program before anything else, it takes the place of the echo that answers in test mode. A message to
 * this model lists tool calls, a line each: the name, then the arguments as JSON. The model makes them in turn and answers
 * with all their results, or with the text of a line that begins with `say`. In an argument, `{Email}` stands for the id
 * of the field with this label in the last scan of a form. All that the model is given goes to the file `SCRIPTED_MODEL_LOG`.
 */
import { appendFileSync } from 'node:fs';
import { registerHooks } from 'node:module';
import type { AssistantMessage, Context, SimpleStreamOptions } from '@earendil-works/pi-ai';
import type { ModelSource } from '../src/capabilities/harness/index.ts';
import { answer, scriptedModel, toolCall } from '../src/capabilities/harness/testing.ts';

registerHooks({
  resolve: (specifier, context, next) =>
    specifier.endsWith('/echo-model-source.ts')
      ? { url: import.meta.url, shortCircuit: true }
      : next(specifier, context),
});

/** Without it, an answer comes at once. */
const tokensPerSecond = Number(process.env.SCRIPTED_TOKENS_PER_SECOND ?? 0);
const { SCRIPTED_MODEL_LOG: logFile } = process.env;

export function createEchoModelSource(inner: ModelSource): ModelSource {
  return {
    async resolve(ref) {
      const selection = await inner.resolve(ref);
      const { model, models, answers } = scriptedModel({ tokensPerSecond });
      const streamSimple = (_model: unknown, context: Context, options?: SimpleStreamOptions) => {
        if (logFile) appendFileSync(logFile, `${JSON.stringify(context)}\n`);
        answers(reply(context));
        return models.streamSimple(model, context, options);
      };
      return { ...selection, models: Object.assign(Object.create(selection.models), { streamSimple }) };
    },
    workloadModels: () => inner.workloadModels(),
  };
}

function reply({ messages }: Context): AssistantMessage {
  const start = messages.findLastIndex(({ role }) => role === 'user');
  const calls = textOf(messages[start]!.content).trim().split('\n');
  const results = messages.slice(start).filter(({ role }) => role === 'toolResult');
  const call = calls[results.length];
  if (call === undefined) return answer(results.map(({ content }) => textOf(content)).join('\n'));
  if (call.startsWith('say ')) return answer(call.slice('say '.length));
  const [, name = '', args = ''] = /^(\S+) ?(.*)$/.exec(call) ?? [];
  const withIds = args.replace(/"\{(.+?)\}"/g, (_, label) => JSON.stringify(idOf(label, results)));
  return answer(toolCall(name, JSON.parse(withIds || '{}')));
}

/** Without such a field the label itself, which the tools then refuse. */
function idOf(label: string, results: Context['messages']): string {
  const scan = results.map(({ content }) => textOf(content)).findLast((it) => it.startsWith('{"fields":'));
  const fields: { id: string; label: string }[] = scan ? JSON.parse(scan.replace(/\[image\]$/, '')).fields : [];
  return fields.find((it) => it.label === label)?.id ?? label;
}

function textOf(content: Context['messages'][number]['content']): string {
  if (typeof content === 'string') return content;
  return content.map((part) => (part.type === 'text' ? part.text : `[${part.type}]`)).join('');
}
