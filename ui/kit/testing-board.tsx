/*
 * Shows the shared controls together on one page, each in several looks, in place of the normal
 * interface. Calling showBoard hides the interface's element and renders the board into a React
 * root of its own. The board keeps all its state itself: buttons on the page open the dialog or
 * the toast, and their callbacks set that state back. A new call starts over with fresh state.
 */
import { Settings, Trash2 } from 'lucide-react';
import { AnimatePresence } from 'motion/react';
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import {
  Badge,
  Button,
  ConfirmDialog,
  dialogPanelClass,
  inputClass,
  labelClass,
  Modal,
  MotionPage,
  MotionRoot,
  SectionCard,
  SegmentedControl,
  SelectionIndicator,
  Spinner,
  StatusDot,
  Switch,
  Toast,
  Wordmark,
} from './index.ts';

export { isAnythingFloating } from './browser-views-hidden.ts';

/**
 * The value is the label in lower case: 'Ask' gives { value: 'ask', label: 'Ask' }. The initial
 * level below has to be one of these values, or no option would be checked.
 */
const LEVELS = ['Off', 'Ask', 'Allow'].map((label) => ({ value: label.toLowerCase(), label }));

/**
 * Made once, when the module is loaded, so importing it already appends an empty div to the body.
 * Later calls render into the same root, as React expects one root per container.
 */
const root = createRoot(document.body.appendChild(document.createElement('div')));
/**
 * Serves as the key of the rendered tree. The first call renders with key 1 and the next with 2,
 * so React drops the old tree with its state instead of updating it.
 */
let showings = 0;

/** Puts a new page with every shared control in place of the interface. */
export function showBoard(): void {
  // Hidden, not unmounted: what is rendered in there keeps running behind the board. The element
  // must exist, or this line throws before anything is drawn.
  document.getElementById('root')!.hidden = true;
  root.render(
    <MotionRoot key={++showings}>
      <Board />
    </MotionRoot>,
  );
}

/**
 * Holds the state of the controls that need it; the others are drawn with fixed props.
 */
function Board() {
  // The modal is there for both 'form' and 'question', so the question opens above the form
  // without closing it. Cancelling goes back to 'form'; confirming sets 'none', which takes both
  // away at once.
  const [dialog, setDialog] = useState<'none' | 'form' | 'question'>('none');
  // Each press on the button takes the current time as the id, so a toast that is still visible is
  // shown anew and gets its whole duration again. Dismissing changes only `visible` and leaves the
  // id as it is.
  const [toast, setToast] = useState({ id: '', visible: false });
  // Shared by the control on the page and the one in the form, so a choice in either shows in
  // both. Their radio names differ, 'level' and 'last', which keeps the browser from treating them
  // as one group.
  const [level, setLevel] = useState('ask');
  // Only the button whose name equals this renders the indicator, so a click unmounts it in one
  // button and mounts it in the other.
  const [tab, setTab] = useState('First');
  const [isOn, setIsOn] = useState(true);
  return (
    <MotionPage className="view">
      <main>
        <h1>
          <Wordmark />
        </h1>
        <SectionCard
          icon={<Settings />}
          title="Buttons"
          description="In all their looks"
          aside={<Badge tone="green">Ready</Badge>}
        >
          {(['md', 'sm'] as const).map((size) => (
            <div key={size} className="line">
              <div className="buttons">
                {(['primary', 'secondary', 'ghost', 'danger', 'danger-outline'] as const).map((variant) => (
                  <Button key={variant} variant={variant} size={size} icon={<Trash2 />}>
                    {variant}
                  </Button>
                ))}
                <Button variant="primary" size={size} disabled icon={<Spinner />}>
                  disabled
                </Button>
              </div>
            </div>
          ))}
        </SectionCard>
        <SectionCard title="Marks" headingLevel={2} accent>
          <div className="buttons">
            {(['neutral', 'accent', 'green', 'amber', 'red', 'purple'] as const).map((tone) => (
              <Badge key={tone} tone={tone}>
                {tone}
              </Badge>
            ))}
            {(['done', 'running', 'failed', 'waiting', 'queued', 'unknown'] as const).map((status) => (
              <StatusDot key={status} status={status} label={status} />
            ))}
          </div>
        </SectionCard>
        <SectionCard icon={<Settings />} accent title="Fields">
          <label className={labelClass} htmlFor="name">
            Name
          </label>
          <input className={inputClass} id="name" placeholder="Type here" />
          <Switch
            label="Keep awake"
            description="While it works"
            checked={isOn}
            onChange={() => setIsOn((last) => !last)}
          />
          <SegmentedControl aria-label="Level" name="level" value={level} options={LEVELS} onChange={setLevel} />
          <div className="buttons">
            {['First', 'Second'].map((name) => (
              <button type="button" key={name} className="nav-item" onClick={() => setTab(name)}>
                {tab === name && <SelectionIndicator id="tabs" />}
                {name}
              </button>
            ))}
          </div>
        </SectionCard>
        <SectionCard>
          <div className="buttons">
            <Button onClick={() => setDialog('form')}>Open form</Button>
            <Button onClick={() => setToast({ id: String(performance.now()), visible: true })}>Show toast</Button>
          </div>
        </SectionCard>
      </main>
      <AnimatePresence>
        {dialog !== 'none' && (
          <Modal aria-label="Form" panelClassName={dialogPanelClass} onClose={() => setDialog('none')}>
            <button type="button" className="first" hidden>
              Hidden
            </button>
            <input className={inputClass} aria-label="Answer" />
            <Button onClick={() => setDialog('question')}>Remove</Button>
            <SegmentedControl aria-label="Level" name="last" value={level} options={LEVELS} onChange={setLevel} />
          </Modal>
        )}
      </AnimatePresence>
      {dialog === 'question' && (
        <ConfirmDialog
          title="Remove it?"
          message="It can be added again later."
          destructive
          oncancel={() => setDialog('form')}
          onconfirm={() => setDialog('none')}
        />
      )}
      <Toast
        {...toast}
        duration={1000}
        type="success"
        message="It is done"
        action={{ label: 'Undo', onAction: () => {} }}
        ondismiss={() => setToast({ ...toast, visible: false })}
      />
    </MotionPage>
  );
}
