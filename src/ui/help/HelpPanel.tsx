/*
 * Shows the help panel: a search over topics and commands, with rows that can point at the control
 * they tell of. Whether it is open, and for which field, stands in the viewer store; the query,
 * the open topic and the status text are the panel's own. `HelpHost` chooses the element that the
 * panel is portalled into, and `HelpPanel` searches again on each render. "Show me" goes through
 * `point`, which waits for the control to turn up and then reports in the status line.
 */
import "./help.css";
import { showsDrawing } from "@app/model/hub/routes";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useHubStore } from "@app/state/hubStore";
import { useIsComparing, useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { showDrawing } from "@app/ui/menus/showDrawing";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { SearchField } from "@app/widgets/field/choices";
import { Icon } from "@app/widgets/Icon";
import { Empty } from "@app/widgets/notices";
import { useEscape } from "@app/widgets/popup/escape";
import { useFocusReturn } from "@app/widgets/popup/useFocusReturn";
import { KeyCaps } from "@app/widgets/status";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { type HelpResult, helpCommands, helpQueryForField, MAX_QUERY_CHARS, searchHelp } from "./searchHelp";
import { endShowMe, showMe } from "./showMe";
import type { HelpTarget, HelpTopic } from "./topics";

/** Beside the drawing or the home area, like the other side panels. Asked for in a dialog it stands in that, as nothing behind it works. */
export function HelpHost() {
  const isOpen = useViewerStore(({ help }) => help);
  useViewerStore(({ helpField }) => helpField); // another field may be in another dialog
  const isAtHome = useHubStore(({ route }) => !showsDrawing(route));
  if (!isOpen) return null;
  // Looked up in the page during render, so it is only as fresh as the last render. `at(-1)` takes
  // the last open dialog in document order, which is the inner one when they are nested.
  const dialog = [...document.querySelectorAll<HTMLDialogElement>("dialog[open]")].at(-1) ?? null;
  // The body is the last resort, when the expected container isn't in the page. When the place
  // changes, React mounts the panel anew inside the other element.
  const place = dialog ?? document.querySelector(isAtHome ? ".frame" : ".workspace") ?? document.body;
  return createPortal(<HelpPanel dialog={dialog} />, place);
}

/**
 * Clears the field as well, or help opened later without one would still search for the old label.
 * Being one constant, it can be added and removed as the same listener.
 */
const close = () => viewerStore.set({ help: false, helpField: null });

function HelpPanel({ dialog }: { readonly dialog: HTMLDialogElement | null }) {
  const panel = useRef<HTMLElement>(null);
  // Passed as a function, so the list is built once when the panel mounts and not at each
  // keystroke.
  const [commands] = useState(helpCommands);
  const { key } = useShortcutHints();
  const field = useViewerStore(({ helpField }) => helpField);
  // The query is kept with the field it was made for, which is how a change of field is noticed.
  const [asked, setAsked] = useState<{ readonly field: string | null; readonly query: string }>({
    field: null,
    query: "",
  });
  const [openTopic, setOpenTopic] = useState<string | null>(null);
  const [shown, setShown] = useState<string | null>(null);
  // Setting state during render makes React render again at once, before the old query gets on
  // screen. The new state has the same field, so this doesn't loop. Going back to no field keeps
  // the query as it is.
  if (asked.field !== field) {
    setAsked({ field, query: field === null ? asked.query : helpQueryForField(field, commands, key) });
  }
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const results = searchHelp(asked.query, commands, key);

  // Effects run in the order they are written: the hook for giving focus back comes before the one
  // that moves focus into the search field.
  useFocusReturn(panel);
  useEffect(() => searchInput(panel.current!)?.focus(), []);
  // `endShowMe` is returned as the cleanup and not called here: it runs when the panel goes, takes
  // the ring away and makes a `showMe` that still waits give up.
  useEffect(() => endShowMe, []);
  useCloseByEscape();
  const isComparing = useIsComparing();
  useEscape(dialog !== null || isComparing, close);
  // A dialog takes the panel with it when it closes, so the store has to learn that help is shut,
  // too.
  useEffect(() => {
    dialog?.addEventListener("close", close);
    return () => dialog?.removeEventListener("close", close);
  }, [dialog]);

  // Clears the old message first, so the status line shows the number of results while `showMe`
  // waits for the control.
  const point = async (target: HelpTarget) => {
    setShown(null);
    if (!target.menu) {
      // Moving to another container unmounts the old panel, whose cleanup calls `endShowMe`.
      // Waiting a frame gets that done before `showMe` starts; otherwise it would cancel the call.
      showDrawing();
      await new Promise(requestAnimationFrame); // this panel moves there first
    }
    const isThere = await showMe(target);
    setShown(isThere ? `Showing ${target.label}.` : `${target.label} is not on screen now.`);
  };
  // The prefix in a topic's key keeps it apart from a command with the same id. Numbers are given
  // only while the query is blank, as they count the full list of topics.
  const rowOf = (result: HelpResult, index: number) => {
    if (result.kind === "command") return <CommandRow key={result.id} command={result} onShow={point} />;
    const { topic } = result;
    return (
      <TopicRow
        key={`topic:${topic.id}`}
        topic={topic}
        steps={topic.steps(key)}
        place={asked.query.trim() === "" ? index + 1 : null}
        isOpen={topic.id === openTopic}
        onToggle={() => setOpenTopic(topic.id === openTopic ? null : topic.id)}
        onShow={() => point(isReady ? topic.target.doc : topic.target.empty)}
      />
    );
  };
  return (
    <aside ref={panel} className="panel help-panel" aria-label="Help" onKeyDown={moveAmongResults}>
      <div className="head">
        <h2>Help</h2>
        <span className="fill" />
        <BarButton icon="close" label="Close help" help="Close" onClick={close} />
      </div>
      <div className="help-search">
        <SearchField
          label="Search help"
          placeholder="Search help and commands"
          value={asked.query}
          onChange={(text) => setAsked({ field, query: text.slice(0, MAX_QUERY_CHARS) })}
        />
        {field && <p className="quiet">Help for the field: {field}</p>}
        <p className="quiet" role="status">
          {shown ?? resultCount(results.length)}
        </p>
      </div>
      <div className="body">
        {results.length === 0 ? (
          <Empty text="Nothing matches." />
        ) : (
          <ul aria-label="Help topics">{results.map(rowOf)}</ul>
        )}
      </div>
    </aside>
  );
}

function resultCount(count: number): string {
  if (count === 0) return "No results";
  return `${count} ${count === 1 ? "result" : "results"}`;
}

const searchInput = (panel: HTMLElement) => panel.querySelector<HTMLElement>(".help-search input");

/** After whatever is open above the frame, and after a tool that is at work; before the frame's own Escape. */
function useCloseByEscape(): void {
  useEffect(() => {
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      // On the document this runs after the handlers further down in the page, and one that has
      // used the key says so with `preventDefault`.
      if (event.key !== "Escape" || event.defaultPrevented) return;
      event.preventDefault();
      event.stopPropagation();
      close();
    };
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, []);
}

function moveAmongResults(event: KeyboardEvent<HTMLElement>): void {
  const panel = event.currentTarget;
  const rows = [...panel.querySelectorAll<HTMLElement>("[data-result]")];
  // Is -1 for anything that isn't a row, such as the search field or the button below a topic's
  // steps.
  const at = rows.indexOf(event.target as HTMLElement);
  const field = searchInput(panel);
  // From the field, down goes to the first row; from row 0, up goes back to the field. Past the
  // last row the lookup gives undefined and focus stays. Home and End exist only on a row, so in
  // the field they still move the caret.
  const steps: { readonly [key: string]: HTMLElement | null | undefined } = {
    ArrowDown: event.target === field ? rows[0] : at >= 0 ? rows[at + 1] : null,
    ArrowUp: at === 0 ? field : rows[at - 1],
    ...(at >= 0 && { Home: rows[0], End: rows.at(-1) }),
  };
  const next = Object.hasOwn(steps, event.key) ? steps[event.key] : null;
  // With nowhere to go the event is left alone, and the key keeps its usual effect.
  if (!next) return;
  event.preventDefault();
  event.stopPropagation();
  next.focus();
}

interface TopicRowProps {
  readonly topic: HelpTopic;
  readonly steps: readonly string[];
  /** Its number, while all topics are listed. */
  readonly place: number | null;
  readonly isOpen: boolean;
  readonly onToggle: () => void;
  readonly onShow: () => void;
}

/**
 * Only the title button has `data-result`, so the arrow keys go from title to title and pass over
 * "Show me", which Tab reaches. The steps are keyed by their text, so two steps of one topic
 * mustn't read the same.
 */
function TopicRow({ topic: { title }, steps, place, isOpen, onToggle, onShow }: TopicRowProps) {
  return (
    <li>
      <button type="button" className="help-topic" data-result aria-expanded={isOpen} onClick={onToggle}>
        {place !== null && <span className="number quiet">{place}</span>}
        <span className="fill">{title}</span>
        <Icon name={isOpen ? "chevronDown" : "chevronRight"} size={14} />
      </button>
      {isOpen && (
        <div className="help-steps">
          <ol>
            {steps.map((step) => (
              <li key={step}>{step}</li>
            ))}
          </ol>
          <Button onClick={onShow}>Show me</Button>
        </div>
      )}
    </li>
  );
}

interface CommandRowProps {
  readonly command: Extract<HelpResult, { kind: "command" }>;
  readonly onShow: (target: HelpTarget) => void;
}

/**
 * A command without a target has no button and so no `data-result`: it is listed, but the arrow
 * keys skip it.
 */
function CommandRow({ command: { label, key, target }, onShow }: CommandRowProps) {
  return (
    <li className="help-command">
      <span className="fill">{label}</span>
      {key && <KeyCaps keys={key} />}
      {target && (
        <button
          type="button"
          className="btn link"
          data-result
          aria-label={`Show me ${label}`}
          onClick={() => onShow(target)}
        >
          Show me
        </button>
      )}
    </li>
  );
}
