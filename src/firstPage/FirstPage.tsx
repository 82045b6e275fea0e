import { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";
import { useEffect, useReducer, useRef, useState } from "react";
import { isTextEntryTarget } from "../model/shortcuts";
import { followClipboardKeys } from "./clipboard";
import { runKey } from "./commands";
import type { Drawing } from "./firstDrawing";
import { type OpenDrawing, openDrawing } from "./openDrawing";
import { QuestionBar } from "./QuestionBar";
import { ToolRow } from "./ToolRow";
import type { Question } from "./talk";
import "./firstPage.css";

interface OpenQuestion extends Question {
  answer(typed: string | null): void;
}

/** How long a sentence stays that needs no answer. */
const MENTION_MS = 5000;

/** Shows a drawing, and lets people draw and measure on it. */
export function FirstPage({ drawing: wanted }: { readonly drawing: Promise<Drawing> }) {
  const host = useRef<HTMLElement>(null);
  const textField = useRef<HTMLTextAreaElement>(null);
  const searchField = useRef<HTMLInputElement>(null);
  const [drawing, setDrawing] = useState<OpenDrawing | null>(null);
  const [sentence, tell] = useState("");
  const [question, setQuestion] = useState<OpenQuestion | null>(null);
  /** Ends the open question when another one comes. */
  const giveUp = useRef(() => {});
  const [, showAnew] = useReducer((count: number) => count + 1, 0);

  useEffect(() => {
    const viewer = new PdfViewer(host.current!, { margin: 4 });
    for (const event of ["page-changed", "layout-changed"] as const) viewer.events.on(event, showAnew);
    const opening = wanted.then((file) =>
      openDrawing(viewer, file, {
        tell,
        mention: (mentioned) => {
          tell(mentioned);
          setTimeout(() => tell((shown) => (shown === mentioned ? "" : shown)), MENTION_MS);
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
      }),
    );
    opening.then(setDrawing, (error: unknown) => tell(error instanceof Error ? error.message : String(error)));
    return () => {
      viewer.destroy();
      opening.then(
        (opened) => opened.close(),
        () => {},
      );
    };
  }, [wanted]);

  useEffect(() => {
    if (!drawing) return;
    const listening = new AbortController();
    const { signal } = listening;
    const onKey = (event: KeyboardEvent) => {
      if (event.defaultPrevented) return;
      const isCommand = event.ctrlKey || event.metaKey;
      const isSearch = isCommand && event.key === "f";
      if (isSearch) searchField.current?.select();
      const isTyping = isTextEntryTarget(event.target) && !(isCommand && event.key === "s");
      if (isSearch || (!isTyping && runKey(drawing, event))) event.preventDefault();
    };
    window.addEventListener("keydown", onKey, { signal });
    window.addEventListener("beforeunload", (event) => drawing.isUnsaved && event.preventDefault(), { signal });
    followClipboardKeys(drawing, signal);
    // Not before the row of tools has taken its place, so that the page is fitted once.
    void drawing.show();
    drawing.viewer.element.focus();
    return () => listening.abort();
  }, [drawing]);

  const isUnsaved = drawing?.isUnsaved ?? false;
  useEffect(() => {
    if (!drawing) return;
    const { name } = drawing;
    window.quorvelDesktop?.reportState({ active: name, dirty: isUnsaved, unsaved: isUnsaved ? [name] : [] });
  }, [drawing, isUnsaved]);

  return (
    <>
      {drawing && <ToolRow drawing={drawing} textField={textField} searchField={searchField} />}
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
