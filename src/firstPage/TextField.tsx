import { type RefObject, useRef } from "react";
import { selectedText, writeText } from "./edits";
import type { OpenDrawing } from "./openDrawing";

interface TextFieldProps {
  readonly drawing: OpenDrawing;
  readonly field: RefObject<HTMLTextAreaElement | null>;
}

/** What the selected text says. All that is typed until the field is left is one step to undo. */
export function TextField({ drawing, field }: TextFieldProps) {
  const release = useRef(() => {});
  const markup = selectedText(drawing);
  return (
    <textarea
      ref={field}
      rows={1}
      aria-label="Text of the markup"
      placeholder="Text"
      disabled={!markup}
      value={markup?.contents ?? ""}
      onFocus={() => {
        if (markup) release.current = drawing.history.hold({ rejoin: markup.id });
      }}
      onBlur={() => release.current()}
      onChange={({ target }) => markup && writeText(drawing, markup, target.value)}
      onKeyDown={({ key }) => {
        if (key === "Escape") drawing.viewer.element.focus();
      }}
    />
  );
}
