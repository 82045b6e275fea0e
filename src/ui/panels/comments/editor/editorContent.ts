import { runDataAttributes, runsFromEditor } from "@quorvel/annotations/rich-text/runs/editorRuns";
import { type RichTextRun, runsText } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { type RunTheme, readableRunColour, runCssStyle } from "@quorvel/annotations/rich-text/runs/runCss";

/** Draws the runs into the element that is typed in, with all that the editor itself doesn't show. */
export function drawRuns(element: HTMLElement, runs: readonly RichTextRun[], theme: RunTheme): void {
  const page = element.ownerDocument;
  const parts = runs.map((run) => {
    const span = page.createElement("span");
    const { fontWeight, fontStyle, textDecoration } = runCssStyle(run);
    span.style.fontWeight = fontWeight ? String(fontWeight) : "";
    span.style.fontStyle = fontStyle ?? "";
    span.style.textDecoration = textDecoration ?? "";
    if (run.colour) {
      span.style.color = run.colour;
      if (!readableRunColour(run.colour, theme)) span.dataset.inkShown = "";
    }
    for (const [name, value] of Object.entries(runDataAttributes(run))) span.setAttribute(name, value);
    span.append(...linesOf(page, run.text));
    return span;
  });
  element.replaceChildren(...parts);
  // The last line break only holds its line open.
  if (runs.at(-1)?.text.endsWith("\n")) element.append(page.createElement("br"));
}

function linesOf(page: Document, text: string): Node[] {
  return text.split("\n").flatMap((line, index) => {
    const written = line ? [page.createTextNode(line)] : [];
    return index > 0 ? [page.createElement("br"), ...written] : written;
  });
}

/** What was typed. A text that is longer than rich texts may be loses its looks, not its end. */
export function readRuns(element: HTMLElement): readonly RichTextRun[] {
  const runs = runsFromEditor(element);
  const read = runsText(runs).replaceAll("\n", "").length;
  const typed = element.textContent.replace(/[\r\n]/g, "").length;
  // biome-ignore lint/performance/useDomNodeTextContent: it has the line breaks that the elements stand for
  return read >= typed ? runs : [{ text: element.innerText }];
}

export function isSameRuns(a: readonly RichTextRun[], b: readonly RichTextRun[]): boolean {
  return a === b || JSON.stringify(a) === JSON.stringify(b);
}
