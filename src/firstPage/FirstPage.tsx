import { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";
import { useEffect, useReducer, useRef, useState } from "react";
import { followClipboardKeys } from "./clipboard";
import { runKey } from "./commands";
import type { Drawing } from "./firstDrawing";
import { type OpenDrawing, openDrawing } from "./openDrawing";
import { QuestionBar } from "./QuestionBar";
import { ToolRow } from "./ToolRow";
import type { Question, Talk } from "./talk";
import "./firstPage.css";

interface OpenQuestion extends Question {
  answer(typed: string | null): void;
}

/** How long a sentence stays that needs no answer. */
const MENTION_MS = 5000;

/** Shows a drawing, and lets people draw and measure on it. When it is given another one, that takes its place. */
export function FirstPage({ drawing: wanted }: { readonly drawing: Promise<Drawing> }) {
  const host = useRef<HTMLElement>(null);
  const textField = useRef<HTMLTextAreaElement>(null);
  const [drawing, setDrawing] = useState<OpenDrawing | null>(null);
  /** The drawing on the screen, for what happens later. */
  const shown = useRef<OpenDrawing | null>(null);
  const [sentence, tell] = useState("");
  const [question, setQuestion] = useState<OpenQuestion | null>(null);
  /** Ends the open question when another one comes. */
  const giveUp = useRef(() => {});
  const [, showAnew] = useReducer((count: number) => count + 1, 0);

  useEffect(() => {
    // It opens out of sight: when that fails, the drawing on the screen stays.
    const place = document.createElement("div");
    place.hidden = true;
    host.current!.append(place);
    const viewer = new PdfViewer(place, { margin: 4 });
    for (const event of ["page-changed", "layout-changed"] as const) viewer.events.on(event, showAnew);
    let isWanted = true;
    tell("");
    const talk: Talk = {
      tell,
      mention: (mentioned) => {
        tell(mentioned);
        setTimeout(() => tell((sentence) => (sentence === mentioned ? "" : sentence)), MENTION_MS);
      },
      changed: showAnew,
      ask: (asked) => {
        giveUp.current();
        return new Promise((resolve) => {
          const answer = (typed: string | null) => {
            setQuestion(null);
            resolve(typed);
          };
          giveUp.current = () => answer(null);
          setQuestion({ ...asked, answer });
        });
      },
      // The field can be written in once the page has heard of the new text.
      writeText: () => setTimeout(() => textField.current?.focus()),
    };

    async function open(): Promise<void> {
      const opened = await openDrawing(viewer, await wanted, talk);
      if (isWanted && (await mayLeave(shown.current, talk)) && isWanted) setDrawing(opened);
      else leave(opened);
    }
    open().catch((error: unknown) => {
      leave({ viewer });
      if (isWanted) tell(error instanceof Error ? error.message : String(error));
    });
    return () => {
      isWanted = false;
      giveUp.current();
    };
  }, [wanted]);

  useEffect(() => {
    if (!drawing) return;
    const listening = new AbortController();
    const { signal } = listening;
    const onKey = (event: KeyboardEvent) => {
      if (!event.defaultPrevented && runKey(drawing, event)) event.preventDefault();
    };
    window.addEventListener("keydown", onKey, { signal });
    window.addEventListener("beforeunload", (event) => drawing.isUnsaved && event.preventDefault(), { signal });
    followClipboardKeys(drawing, signal);
    shown.current = drawing;
    // Not before the row of tools has taken its place, so that the page is fitted once.
    drawing.viewer.element.parentElement!.hidden = false;
    void drawing.show();
    drawing.viewer.element.focus();
    return () => {
      listening.abort();
      leave(drawing);
    };
  }, [drawing]);

  const isUnsaved = drawing?.isUnsaved ?? false;
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is told anew whenever that changes
  useEffect(() => reportState(drawing), [drawing, drawing?.name, isUnsaved]);
  useEffect(() => {
    window.quorvelDesktop?.onSaveAll(async () => {
      await shown.current?.save();
      reportState(shown.current);
      return !shown.current?.isUnsaved;
    });
  }, []);

  return (
    <>
      {drawing && <ToolRow drawing={drawing} textField={textField} />}
      <main ref={host} aria-busy={!drawing?.isShown} />
      {question && <QuestionBar {...question} />}
      {sentence && !question && (
        <p role="status" className="message">
          {sentence}
          <button type="button" onMouseDown={(event) => event.preventDefault()} onClick={() => tell("")}>
            OK
          </button>
        </p>
      )}
    </>
  );
}

/** Tells the desktop, which asks before it closes the window over unsaved markups. */
function reportState(drawing: OpenDrawing | null): void {
  if (!drawing) return;
  const { name, isUnsaved } = drawing;
  window.quorvelDesktop?.reportState({ active: name, dirty: isUnsaved, unsaved: isUnsaved ? [name] : [] });
}

/** Asks before another drawing takes the place of one with unsaved markups. */
async function mayLeave(drawing: OpenDrawing | null, talk: Talk): Promise<boolean> {
  await drawing?.saving;
  if (!drawing?.isUnsaved) return true;
  const text = `${drawing.name} has markups that are not saved.`;
  return (await talk.ask({ text, agree: "Discard them", loses: true })) !== null;
}

function leave({ viewer, finding, close }: Pick<OpenDrawing, "viewer"> & Partial<OpenDrawing>): void {
  finding?.cancel();
  viewer.element.parentElement?.remove();
  viewer.destroy();
  void close?.();
}
