/*
 * Renders a summary of a chat from its recorded messages: the latest plan, else the tool calls of
 * the last answer, else buttons for opening something. Sources of the answer, profile details and
 * the workspace's pages follow where there are any. TasksView reads the conversation once and
 * hands the messages down, and the sections derive their content from them on each render. Clicks
 * mostly go out through showInPane and showPage, which change the pane; the only state kept here
 * is which picker covers the view.
 */
import { Check, CircleAlert, Globe } from 'lucide-react';
import { useState } from 'react';
import type { WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';
import type { ChatToolRow, MessageView } from '../../src/shared/sdk/index.ts';
import { parseWorkspaceKey } from '../../src/shared/workspace-contracts.ts';
import { useConversation } from '../chat/conversations.ts';
import { counted } from '../chat/counted.ts';
import { countHiddenDetails } from '../chat/hidden-details.ts';
import { PrivateText } from '../chat/private-text.tsx';
import { textFragmentLink, validatedCitations } from '../chat/sources/citations.ts';
import { latestSources } from '../chat/sources/latest-sources.ts';
import { SourceLink } from '../chat/sources/source-link.tsx';
import { fileChangesFromTools } from '../chat/tools/file-changes.ts';
import { latestPlan, parseProfileGetTool } from '../chat/tools/parsers.ts';
import { PlanCard } from '../chat/tools/plan-card.tsx';
import { recordedValueText } from '../chat/tools/recorded-value-text.ts';
import { toolRowState } from '../chat/tools/row-state.ts';
import { ToolIcon } from '../chat/tools/tool-icon.tsx';
import { Badge, Button, Spinner } from '../kit/index.ts';
import { FilePicker } from './file-picker.tsx';
import { MiniAppPicker } from './mini-app-picker.tsx';
import { PaneButton } from './pane-button.tsx';
import { showInPane, type WorkspaceAppChoice } from './pane-stores.ts';
import { showPage } from './show-page.ts';

/** What the agent has done in this chat, and where its last answer came from. */
export function TasksView({
  snapshot,
  onNewTab,
  onSource,
  onApp,
}: {
  snapshot: WorkspaceSnapshot;
  onNewTab(): void;
  /** Told when a page is open in the workspace. */
  onSource(): void;
  onApp(app: WorkspaceAppChoice): void;
}) {
  const { workspaceKey } = snapshot;
  const [picker, setPicker] = useState<'app' | 'file' | null>(null);
  // Both hooks stand before the early returns below, because React needs them to run in the same
  // order on every render. Without a view the messages are an empty list, and the view falls
  // through to its empty state once loading is over.
  const { status, view } = useConversation(parseWorkspaceKey(workspaceKey).item);
  const messages = view?.messages ?? [];

  // The pickers are checked before the loading state, so an open picker is not replaced by a blank
  // pane while the conversation loads.
  if (picker === 'app') return <MiniAppPicker onOpen={onApp} onBack={() => setPicker(null)} />;
  if (picker === 'file') {
    return (
      <FilePicker onOpen={(path) => showInPane(workspaceKey, { view: 'file', path })} onBack={() => setPicker(null)} />
    );
  }

  if (status === 'loading') return <div className="pane-body" />; // for a moment, in which nothing should jump
  // Looks through the whole chat, unlike the tool calls below, which are those of the last answer.
  // A plan from an earlier answer therefore still takes the place of the newest calls.
  const plan = latestPlan(messages);
  const answer = messages.findLast(({ role }) => role === 'assistant');
  // The explicit test for undefined lets TypeScript narrow `answer` wherever hasCalls is true, so
  // ToolCalls can take it without an assertion. If the last answer made no calls, the empty state
  // shows, even when earlier answers made some.
  const hasCalls = answer !== undefined && answer.tools.length > 0;
  return (
    <div className="pane-body">
      <h2>Tasks</h2>
      {plan && (
        <PlanCard
          compact
          plan={plan.plan}
          earlier={plan.earlier}
          onInspect={() => showInPane(workspaceKey, { view: 'tool', tool: plan.tool })}
        />
      )}
      {!plan && hasCalls && <ToolCalls workspaceKey={workspaceKey} messages={messages} answer={answer} />}
      {!plan && !hasCalls && (
        <section className="pane-empty">
          <h3>Nothing open here yet</h3>
          <p>Open your tasks, a mini app, a web page or a file next to your chat.</p>
          <div className="buttons">
            <Button onClick={() => setPicker('app')}>Open a mini app</Button>
            <Button onClick={onNewTab}>Open a web page</Button>
            <Button onClick={() => setPicker('file')}>Open a file</Button>
          </div>
        </section>
      )}
      {answer && <AnswerSources workspaceKey={workspaceKey} answer={answer} onOpen={onSource} />}
      <AboutYou workspaceKey={workspaceKey} messages={messages} />
      <Pages snapshot={snapshot} onOpen={onSource} />
    </div>
  );
}

/**
 * Expects an answer with at least one call, which hasCalls ensures: a progress element needs a max
 * above zero.
 */
function ToolCalls({
  workspaceKey,
  messages,
  answer,
}: {
  workspaceKey: string;
  messages: MessageView[];
  answer: MessageView;
}) {
  // Both forms are kept: the list displays the row from toolRowState, while a click passes the
  // recorded call itself to the pane.
  const calls = answer.tools.map((call) => ({ call, shown: toolRowState(call) }));
  // Failed and waiting calls stay in the total but do not count as done. One done, one failed and
  // one running call give "1 of 3 tool calls complete", and a failed call keeps the bar from
  // filling up.
  const done = calls.filter(({ shown }) => shown.state === 'done').length;
  const changes = fileChangesFromTools(messages);
  return (
    <section>
      <h3>Tool calls</h3>
      <p className="small muted">{`${done} of ${calls.length} tool calls complete`}</p>
      <progress className="progress" value={done} max={calls.length} aria-label="Completed tool calls" />
      <ul className="list">
        {calls.map(({ call, shown }) => (
          <li key={call.id}>
            <PaneButton
              icon={<ToolIcon row={shown} />}
              title={shown.summary}
              line={shown.service}
              more={<CallState state={shown.state} />}
              onClick={() => {
                // A call's id is unique only within its answer, so the key joins both ids, such as
                // "m2:c1" for call c1 of message m2. A call without a recorded file change gives
                // undefined, which the tool view accepts.
                const fileChange = changes.get(`${answer.id}:${call.id}`);
                showInPane(workspaceKey, { view: 'tool', tool: call, fileChange });
              }}
            />
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * The label is the only text that tells the state. Whatever is not running, done or failed is
 * shown as waiting, so a new state would land there without a type error.
 */
function CallState({ state }: { state: ChatToolRow['state'] }) {
  if (state === 'running') return <Spinner aria-label="Running" />;
  if (state === 'done') return <Check className="state-done" aria-label="Done" />;
  return state === 'failed' ? (
    <CircleAlert className="state-failed" aria-label="Failed" />
  ) : (
    <CircleAlert className="state-waiting" aria-label="Waiting" />
  );
}

/**
 * The two sections stand alone: an answer can have sources without citations, and with neither
 * nothing is rendered.
 */
function AnswerSources({
  workspaceKey,
  answer,
  onOpen,
}: {
  workspaceKey: string;
  answer: MessageView;
  onOpen(): void;
}) {
  const sources = latestSources(answer.tools);
  const citations = validatedCitations(answer);
  // Compares whole URLs, so an address that differs in any character finds no title, and the
  // citation's answer text is used as the title instead.
  const titleOf = (url: string) => sources.find((source) => source.url === url)?.title;
  return (
    <>
      {citations.length > 0 && (
        <section>
          <h3>Where this came from</h3>
          <p className="small muted">Answer attribution with recorded page quotes</p>
          <ul className="source-list">
            {citations.map((citation) => (
              <li key={citation.answer}>
                <SourceLink
                  url={textFragmentLink(citation) ?? ''}
                  title={titleOf(citation.sourceUrl) ?? citation.answer}
                  workspaceKey={workspaceKey}
                  onOpen={onOpen}
                />
                <blockquote className="source-note">
                  <PrivateText text={citation.quote} />
                </blockquote>
              </li>
            ))}
          </ul>
        </section>
      )}
      {sources.length > 0 && (
        <section>
          <h3>Sources</h3>
          <p className="small muted">From the latest answer's tool calls</p>
          <ul className="source-list">
            {sources.map(({ url, title, kind }) => (
              <li key={url}>
                <SourceLink url={url} title={title} workspaceKey={workspaceKey} onOpen={onOpen} />
                <p className="source-note">{kind === 'search' ? 'Search result' : 'Page read'}</p>
              </li>
            ))}
          </ul>
        </section>
      )}
    </>
  );
}

/** What the agent last read of the user's profile. */
function AboutYou({ workspaceKey, messages }: { workspaceKey: string; messages: MessageView[] }) {
  // The calls are flattened in message order, so findLast gives the newest one that parses as a
  // profile read, in whichever message it stands.
  const call = messages.flatMap(({ tools }) => tools).findLast((it) => parseProfileGetTool(it));
  // Parsed again because findLast returns the call and not the parsed result. When the newest read
  // holds no fields, the section is left out; an earlier read is not used in its place.
  const fields = (call && parseProfileGetTool(call)?.profile?.fields) ?? [];
  if (!call || fields.length === 0) return null;
  // Joined into one string, as "label: value. label: value", so that the count of hidden details
  // is taken from the same text that PrivateText displays.
  const text = fields.map(({ label, value }) => `${label}: ${recordedValueText(value)}`).join('. ');
  const hidden = countHiddenDetails([text]);
  return (
    <section>
      <Button size="sm" onClick={() => showInPane(workspaceKey, { view: 'tool', tool: call })}>
        About you
      </Button>
      <p className="small muted">
        <PrivateText text={text} />
      </p>
      {hidden > 0 && <Badge className="hidden-count">{`${counted(hidden, 'detail')} hidden`}</Badge>}
    </section>
  );
}

function Pages({ snapshot, onOpen }: { snapshot: WorkspaceSnapshot; onOpen(): void }) {
  // Closed pages are listed as well, unlike in the pane's own choice of a live page. showPage
  // selects a live page and opens a closed one again by its URL.
  const pages = snapshot.resources.filter(({ kind }) => kind === 'browser');
  // Leaves out the heading too when the workspace has no pages.
  if (pages.length === 0) return null;
  return (
    <section>
      <h3>Pages in this workspace</h3>
      <ul className="list">
        {pages.map((page) => (
          <li key={page.id}>
            <PaneButton
              icon={<Globe />}
              title={page.title || page.url || ''}
              line={page.url}
              onClick={() => {
                onOpen();
                showPage(page).catch(() => {}); // the tasks stay
              }}
            />
          </li>
        ))}
      </ul>
    </section>
  );
}
