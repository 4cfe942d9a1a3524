import { createLogger } from '../../../../platform/logging/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { AXNode } from '../../../../shared/web/ax-tree.ts';
import type { PageFetch, PageReader } from './form-adapter.ts';
import { listedNodes } from './page-controls/dom-nodes.ts';
import { joinPageControls } from './page-controls/join.ts';
import { parsePage } from './page-document.ts';

/** An answer of the engine as its JSON text, in pieces. That of a large page has many megabytes. */
export type EngineText = Uint8Array<ArrayBuffer>[];

/** The page as the engine gives it. */
export interface PageSource {
  url(): Promise<string>;
  /** The trees of its frames, that of the page itself first. */
  axTrees(): Promise<EngineText[]>;
  html(): Promise<EngineText>;
  /** Its elements with their numbers. */
  nodes(): Promise<EngineText>;
  snapshot(interactiveOnly: boolean): Promise<string>;
  fetch: PageFetch;
}

const log = createLogger('form-adapters');

/** `url`: the page's address at the beginning. */
export function createPageReader(url: string, source: PageSource): PageReader {
  // All at once: the page may change between two answers.
  const answers = once(async () => {
    const asked = { axTrees: source.axTrees(), html: source.html(), nodes: source.nodes() };
    await Promise.allSettled(Object.values(asked));
    return asked;
  });
  const axNodes = once(async () => (await (await answers()).axTrees).flatMap(nodesOfTree));
  const domHtml = once(async () => {
    try {
      const { result, exceptionDetails } = parse(await (await answers()).html);
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value as string;
    } catch (error) {
      log.warn(`dom capture failed: ${errorMessage(error)}`);
      return undefined;
    }
  });
  const dom = once(async () => {
    const html = await domHtml();
    return html ? parsePage(html) : undefined;
  });
  const domNodes = async () => {
    const text = await (await answers()).nodes.catch(() => null); // controls are found by their names as well
    return text ? listedNodes(parse(text).node) : [];
  };
  const controls = once(async () =>
    joinPageControls({ axNodes: await axNodes(), page: await dom(), domNodes: await domNodes() }),
  );
  const snapshots = [once(() => source.snapshot(false)), once(() => source.snapshot(true))];
  return {
    url,
    ...{ axNodes, domHtml, dom, controls },
    snapshot: (interactiveOnly) => snapshots[Number(interactiveOnly)]!(),
    fetch: (...request) => source.fetch(...request),
  };
}

function once<Result>(read: () => Promise<Result>): () => Promise<Result> {
  let result: Promise<Result> | undefined;
  return () => {
    result ??= read();
    return result;
  };
}

/** The engine numbers the nodes of each frame on their own. */
function nodesOfTree(text: EngineText, frame: number): AXNode[] {
  const { nodes } = parse(text) as { nodes: AXNode[] };
  if (frame === 0) return nodes;
  const own = (id: string) => `${frame}/${id}`;
  return nodes.map((node) => ({
    ...node,
    nodeId: own(node.nodeId),
    ...(node.childIds && { childIds: node.childIds.map(own) }),
  }));
}

// biome-ignore lint/suspicious/noExplicitAny: each command of the protocol has an answer of its own
function parse(text: EngineText): any {
  return JSON.parse(Buffer.concat(text).toString()).result;
}
