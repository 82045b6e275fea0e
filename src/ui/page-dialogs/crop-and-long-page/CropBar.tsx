/*
 * Turns typed, drawn or chosen margins into a crop of one or more pages. The margins are held as
 * text in the current unit, and each render reads them into points; a null there blocks Apply. A
 * box drawn on a sheet arrives through the panel store and overwrites the text, so typing and
 * drawing end in the same state. Changes to margins, unit or pages go through one function that
 * withdraws a pending confirmation. The commands answer whether they succeeded, and the request
 * ends only then.
 */
import { cropPages, endBox } from "@app/commands/pages/cropLabelsSelection";
import { trimToContent } from "@app/commands/pages/trimToContent";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { pageLabelsOrNumbers } from "@app/state/panel-stores/pagePanelStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { PageRangeField } from "@app/widgets/dialog-shell/PageRangeField";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import { addRotations } from "@quorvel/core/geometry/page";
import { rectsEqual } from "@quorvel/core/geometry/rect";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { PaperUnit } from "@quorvel/editing/pages/frame/pageSizes";
import { viewMarginsToUser } from "@quorvel/editing/pages/sequence/pageGeometry";
import { parsePageRange } from "@quorvel/editing/pages/sequence/pageRanges";
import { type CSSProperties, useEffect, useState } from "react";
import { marginsOfPart, NO_MARGINS, readMargins, sheetSizes, type TypedMargins, typedMargins } from "./cropMargins";

/**
 * Where the pages come from: the shown page, the selection of the request, the whole drawing, or a
 * typed range.
 */
type PageChoice = "page" | "selected" | "all" | "typed";

/**
 * The side names are the keys of TypedMargins, so an input can read and replace its own margin by
 * name.
 */
const SIDES = [
  { side: "top", label: "Top" },
  { side: "bottom", label: "Bottom" },
  { side: "left", label: "Left" },
  { side: "right", label: "Right" },
] as const;

/** Crops pages by margins, which can be typed, drawn on a page or taken from a size of sheet. */
export function CropBar({ place }: { readonly place?: CSSProperties }) {
  const box = usePagePanelStore((state) => state.box);
  usePagePanelStore((state) => state.version); // a page edit can change the boxes of pages
  const facts = usePagePanelStore((state) => state.facts);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const count = useAppStore(({ doc }) => doc.pages.length);
  const inView = useAppStore((state) => state.page);
  const selected = box?.pages ?? [];
  // The page last drawn on wins, then a single selected page, then the page in view. Margins and
  // sheet sizes are worked out against this page, even when more pages are cropped.
  const page = box?.page ?? (selected.length === 1 ? selected[0]! : inView);

  const [unit, setUnit] = useState<PaperUnit>("mm");
  const [margins, setMargins] = useState<TypedMargins>(NO_MARGINS);
  const [choice, setChoice] = useState<PageChoice>(selected.length > 1 ? "selected" : "page");
  const [typed, setTyped] = useState("");
  const [isAsked, setIsAsked] = useState(false);
  // The last rectangle taken over into the margins. It is compared by identity, so drawing the
  // same box again still refills the fields.
  const [drawn, setDrawn] = useState(box?.rect ?? null);

  // Who came by keyboard is at the drawing, and doesn't see what has opened over it.
  useEffect(() => announceLive("Crop: draw a box on the sheet, or type the margins."), []);

  const boxes = engineInFront().pageBoxes(page);
  const sheet = engineInFront().readerSpace(page);
  const rect = box?.rect ?? null;
  // State is set during the render here, which React repeats at once. Setting drawn is what stops
  // the repetition; without it the condition would stay true.
  if (rect !== drawn) {
    setDrawn(rect);
    setIsAsked(false);
    if (rect && sheet) setMargins(typedMargins(marginsOfPart(sheet, rect), unit));
  }
  const labels = pageLabelsOrNumbers(facts, count);
  const pages = chosenPages();
  // Null while a field is unreadable or negative, or while all are 0.
  const points = readMargins(margins, unit);
  // The choice below hands back an index into this list. It stays on -1, its own caption, so it
  // works like a menu and the same size can be picked twice.
  const sizes = boxes && sheet ? sheetSizes(boxes, sheet) : [];
  // The question names a number of pages, so an answer must not outlive a change of what was
  // asked.
  const edit = (change: () => void) => {
    setIsAsked(false);
    change();
  };
  // A false answer keeps the bar open with all that was typed.
  const endWhenDone = (isDone: boolean) => isDone && endBox();
  const apply = () => {
    if (!points) return;
    // More than one page takes two clicks: with 3 pages the first turns the button into "Crop 3
    // pages" and the second crops. A single page is cropped at once.
    if (pages.length > 1 && !isAsked) setIsAsked(true);
    else {
      // The person sees the sheets as far turned as the view is.
      const turn = addRotations(sheet?.turn, -(boxes?.rotation ?? 0));
      // The margins are typed as seen, so they are turned back before the command gets them. A
      // sheet turned by 180 on a page with its own rotation of 90 leaves 90 to undo.
      void cropPages(pages, { kind: "margins", margins: viewMarginsToUser(points, turn) }).then(endWhenDone);
    }
  };

  // Page numbers from 1. An empty list disables the buttons that would change pages.
  function chosenPages(): PageNumber[] {
    if (choice === "page") return [page];
    if (choice === "selected") return [...selected];
    if (choice === "all") return labels.map((_, index) => index + 1);
    const read = parsePageRange(typed, count, labels);
    // One unreadable part empties the whole answer, so a half-typed range can't crop the part that
    // was understood. The parser counts from 0: index 4 is page 5.
    return read.invalid.length > 0 ? [] : read.pages.map((index) => index + 1);
  }

  return (
    <section className="pop box-bar" style={place} aria-label="Crop">
      <div className="line">
        <h2 className="fill">Crop</h2>
        <BarButton small icon="close" label="Close" onClick={endBox} />
      </div>
      <div className="sides">
        {SIDES.map(({ side, label }) => (
          <Field key={side} label={label}>
            <input
              className="input"
              inputMode="decimal"
              value={margins[side]}
              onChange={(event) => edit(() => setMargins({ ...margins, [side]: event.target.value }))}
            />
          </Field>
        ))}
      </div>
      <div className="line">
        <Choice
          label="Unit"
          value={unit}
          onChange={(next) =>
            edit(() => {
              // Converted from points to keep the length, rounded to a tenth: 10 mm becomes 0.4
              // in. Text that can't be read stays as it is and is then read in the new unit.
              if (points) setMargins(typedMargins(points, next));
              setUnit(next);
            })
          }
          choices={[
            { value: "mm", label: "mm" },
            { value: "in", label: "in" },
          ]}
        />
        <Choice
          label="Sheet size"
          value={-1}
          disabled={sizes.length === 0}
          onChange={(index) => edit(() => index >= 0 && setMargins(typedMargins(sizes[index]!.margins, unit)))}
          choices={[{ value: -1, label: "Sheet size" }, ...sizes.map(({ label }, value) => ({ value, label }))]}
        />
      </div>
      <Choice
        label="Pages"
        value={choice}
        onChange={(next) => edit(() => setChoice(next))}
        choices={[
          { value: "page", label: `Page ${labels[page - 1] ?? page}` },
          ...(selected.length > 1 ? [{ value: "selected", label: `${selected.length} selected pages` } as const] : []),
          { value: "all", label: "All pages" },
          { value: "typed", label: "Pages..." },
        ]}
      />
      {choice === "typed" && (
        <PageRangeField
          label=""
          range={{ text: typed, setText: (text) => edit(() => setTyped(text)), count, labels }}
        />
      )}
      <Button disabled={isBusy || pages.length === 0} onClick={() => void trimToContent(pages).then(endWhenDone)}>
        Trim to drawn content
      </Button>
      {pages.some(isCropped) && (
        <Button disabled={isBusy} onClick={() => void cropPages(pages, { kind: "reset" }).then(endWhenDone)}>
          Remove crop
        </Button>
      )}
      <div className="line">
        <span className="fill" />
        <Button onClick={endBox}>Cancel</Button>
        <Button kind="primary" busy={isBusy} disabled={!points || pages.length === 0} onClick={onFirstClick(apply)}>
          {isAsked ? `Crop ${countText(pages.length, "page")}` : "Apply"}
        </Button>
      </div>
    </section>
  );
}

/**
 * The engine counts pages from 0. Without an open engine the answer is false, and the tolerance
 * keeps rounding in the stored boxes from looking like a crop.
 */
function isCropped(page: PageNumber): boolean {
  const geometry = engineInFront()
    .engineHandles()
    ?.backend.geometry(page - 1);
  return geometry !== undefined && !rectsEqual(geometry.cropBox, geometry.mediaBox, 0.01);
}
