import type { Protocol as Devtools } from 'devtools-protocol';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts';
import { RefUnreachableError, type ResolvedNode } from './bridge-types.ts';
import { DebuggerInput } from './input.ts';
import { SessionRegistry } from './sessions.ts';
import type { DebuggerTransport } from './transport.ts';

type Commands = ProtocolMapping.Commands;

/**
 * What the operations of a bridge work on: the page's active session, which is that of the page itself or of one frame
 * of another site. Node ids and object ids belong to it. Input always goes to the page itself.
 */
export class ActivePage {
  readonly transport: DebuggerTransport;
  readonly sessions: SessionRegistry;
  readonly input: DebuggerInput;

  constructor(transport: DebuggerTransport) {
    this.transport = transport;
    this.sessions = new SessionRegistry(transport);
    this.input = new DebuggerInput(transport);
  }

  active<Name extends keyof Commands>(
    method: Name,
    params?: Commands[Name]['paramsType'][0],
  ): Promise<Commands[Name]['returnType']> {
    return this.transport.send(method, params, this.sessions.active);
  }

  async resolveNode(backendNodeId: number): Promise<ResolvedNode> {
    const { object } = await this.active('DOM.resolveNode', { backendNodeId });
    return { objectId: object.objectId!, backendNodeId };
  }

  /** Refuses an element that the page has replaced: whatever is done to it would be lost. */
  async resolveConnected(backendNodeId: number): Promise<ResolvedNode> {
    const node = await this.resolveNode(backendNodeId);
    const isConnected = await this.callOn(node.objectId, 'function () { return this.isConnected; }');
    if (!isConnected) throw new RefUnreachableError(backendNodeId);
    return node;
  }

  isConnected(backendNodeId: number): Promise<boolean> {
    return this.resolveConnected(backendNodeId).then(
      () => true,
      () => false, // the engine forgets a replaced element after a while
    );
  }

  /** The first match in the document of the active session, without the frames in it. */
  async querySelectorObjectId(css: string): Promise<ResolvedNode> {
    const { root } = await this.active('DOM.getDocument', { depth: 0 });
    const { nodeId } = await this.active('DOM.querySelector', { nodeId: root.nodeId, selector: css });
    if (!nodeId) throw new Error(`no element matches ${css}`);
    const { node } = await this.active('DOM.describeNode', { nodeId });
    return this.resolveNode(node.backendNodeId);
  }

  /** Calls a function of the page on an object. What it throws is not reported. */
  async callOn(objectId: string, declaration: string, args: unknown[] = []): Promise<unknown> {
    const { result } = await this.active('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: declaration,
      arguments: args.map((value) => ({ value })),
      returnByValue: true,
    });
    return result.value;
  }

  async evalActive(expression: string): Promise<unknown> {
    const contextId = this.activeContextId();
    const options = { returnByValue: true, awaitPromise: true, ...(contextId !== undefined && { contextId }) };
    return pageValue(await this.active('Runtime.evaluate', { expression, ...options }));
  }

  /** Undefined where the engine chooses the right context itself. */
  activeContextId(): number | undefined {
    const { active } = this.sessions;
    const frame = active === undefined ? undefined : this.sessions.ownerOf(active);
    return frame && this.sessions.contextFor(frame.frameId, frame.sessionId);
  }
}

/** The value that page code returned, or its exception as an error. */
export function pageValue(
  { result, exceptionDetails }: Devtools.Runtime.EvaluateResponse,
  unnamedFailure?: string,
): unknown {
  if (!exceptionDetails) return result.value;
  throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text ?? unnamedFailure);
}
