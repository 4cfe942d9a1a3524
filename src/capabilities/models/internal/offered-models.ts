import type { Api, Model } from '@earendil-works/pi-ai';
import { isAllowedProviderId } from './providers.ts';

export type ListedModel = Pick<Model<Api>, 'id' | 'name' | 'input' | 'contextWindow' | 'reasoning' | 'cost'>;

/** The runs put screenshots and long page texts before the model. */
const MIN_WORKLOAD_CONTEXT = 128_000;

/** Models that the library lists beside the others, though they take no ordinary chat. */
const NO_CHAT =
  /embed|image|speech|audio|\btts\b|transcri|realtime|\blive\b|research|computer.use|moderation|guard|batch/i;

/** Models that a user picks on purpose: unfinished ones, and those made for program code alone. */
const SPECIAL = /preview|beta|alpha|\bexp\b|experimental|\bcode\b|codex/i;

/** What a million tokens of an answer cost at a model for every day, in dollars: neither the smallest nor the dearest. */
const EVERYDAY_PRICE = { min: 1, max: 25 };

export function isWorkloadModel({ input, contextWindow }: Pick<ListedModel, 'input' | 'contextWindow'>): boolean {
  return input.includes('image') && contextWindow >= MIN_WORKLOAD_CONTEXT;
}

/**
 * What the user can choose from a provider's list, which is sorted by name. The first one is where a new user starts, so
 * a current model that suits most chats takes that place.
 */
export function offeredModels<Listed extends ListedModel>(listed: readonly Listed[]): Listed[] {
  const offered = listed.filter((model) => isWorkloadModel(model) && !NO_CHAT.test(model.id));
  const [first] = offered.filter(isForEveryDay).sort((a, b) => generation(b) - generation(a) || price(b) - price(a));
  return first ? [first, ...offered.filter((model) => model !== first)] : offered;
}

function isForEveryDay(model: ListedModel): boolean {
  const [maker, isRouted] = model.id.split('/');
  return (
    model.reasoning &&
    !SPECIAL.test(`${model.id} ${model.name}`) &&
    price(model) >= EVERYDAY_PRICE.min &&
    price(model) <= EVERYDAY_PRICE.max &&
    // Whoever routes to many makers lists small ones too, whose numbers say nothing beside the others'.
    (isRouted === undefined || isAllowedProviderId(maker))
  );
}

/** The first number of a name that is neither a size nor a date, such as 4.5. The list has no dates. */
function generation({ name }: ListedModel): number {
  return Number(/(?<![\d.])\d{1,2}(\.\d+)?(?![\d.]|b\b)/i.exec(name)?.[0] ?? 0);
}

function price({ cost }: ListedModel): number {
  return cost.output;
}
