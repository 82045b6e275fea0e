import { markChosenPages, pagesToRedact } from "@app/commands/content/redaction-marks/marks";
import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { Button } from "@app/widgets/button/Button";
import { ChosenSheets } from "@app/widgets/dialog-shell/ChosenSheets";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { useNumberedRange } from "@app/widgets/dialog-shell/useNumberedRange";
import { RadioRow } from "@app/widgets/field/choices";
import { Notice } from "@app/widgets/notices";
import type { PageChoice } from "@app/widgets/view-aids/pageChoices";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { useEffect, useEffectEvent, useId, useRef, useState } from "react";

const close = () => pageEditStore.set({ pageDialog: false });

/** Marks whole pages. */
export function RedactPagesDialog() {
  const current = useAppStore(({ page }) => page);
  const [choice, setChoice] = useState<PageChoice>("current");
  const [typed, setTyped] = useState("");
  const [isDrawn, setIsDrawn] = useState(false);
  const chosen = pagesToRedact(choice, typed);
  const pages = "pages" in chosen ? chosen.pages : [];
  const isUntouched = choice === "pages" && typed.trim() === "";
  const mark = (redactsNow: boolean) => markChosenPages(pages, redactsNow);
  const typedPages = useNumberedRange(typed, (range) => {
    setChoice("pages");
    setTyped(range);
  });
  const group = useId();
  const radio = (value: PageChoice) => ({ group, value: choice === value, onChoose: () => setChoice(value) });
  return (
    <DialogShell
      title="Redact pages"
      onClose={close}
      isReading={!isDrawn}
      footer={
        <>
          <span className="fill" />
          <Button onClick={close}>Cancel</Button>
          <Button disabled={pages.length === 0} onClick={() => mark(false)}>
            Mark
          </Button>
          <Button kind="primary" disabled={pages.length === 0} onClick={() => mark(true)}>
            Redact
          </Button>
        </>
      }
    >
      <fieldset className="redacted-pages">
        <legend>Pages to redact</legend>
        <RadioRow {...radio("current")} label={`This page (${current})`} />
        <div className="typed-pages">
          <RadioRow {...radio("pages")} label="Pages" fieldId={`${group}-pages`} />
          <input
            id={`${group}-pages`}
            className="input"
            aria-label="Page list"
            placeholder="1-3, 5"
            onClick={() => setChoice("pages")} // who passes with Tab keeps what is chosen
            {...typedPages}
          />
        </div>
        <RadioRow {...radio("odd")} label="Odd pages" />
        <RadioRow {...radio("even")} label="Even pages" />
      </fieldset>
      {"message" in chosen && !isUntouched && <Notice tone="error" text={chosen.message} />}
      <ChosenSheets pages={pages} />
      <ChosenPagePreviews pages={pages} onDrawn={() => setIsDrawn(true)} />
    </DialogShell>
  );
}

const SHOWN_PAGES = 6;

/** The first pages of a choice, and how many more there are. */
function ChosenPagePreviews({
  pages,
  onDrawn,
}: {
  readonly pages: readonly PageNumber[];
  readonly onDrawn: () => void;
}) {
  if (pages.length === 0) return null;
  const more = pages.length - SHOWN_PAGES;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a group of pictures, not of fields
    <div role="group" aria-label="Chosen pages" className="chosen-pages">
      {pages.slice(0, SHOWN_PAGES).map((page) => (
        <PageThumb key={page} page={page} onDrawn={onDrawn} />
      ))}
      {more > 0 && <span className="quiet">{more} more</span>}
    </div>
  );
}

/** In CSS pixels. */
const THUMB_WIDTH = 72;

function PageThumb({ page, onDrawn }: { readonly page: PageNumber; readonly onDrawn: () => void }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const { width, height } = useAppStore(({ doc }) => doc.pages[page - 1]) ?? { width: 1, height: 1 };
  const drawn = useEffectEvent(onDrawn);
  useEffect(() => {
    const element = canvas.current;
    // Without its picture the page still has its number.
    if (element)
      callEngine("Page preview", (adapter) => adapter.renderThumbnail(page, element, THUMB_WIDTH))?.then(drawn, drawn);
  }, [page]);
  return (
    <figure>
      <canvas ref={canvas} role="img" aria-label={`Page ${page}`} style={{ aspectRatio: width / height }} />
      <figcaption>{page}</figcaption>
    </figure>
  );
}
