import "./pageLabels.css";
import { setLabels, startBox, textsInBox } from "@app/commands/pages/cropLabelsSelection";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { type PageDialogState, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { Button } from "@app/widgets/button/Button";
import { closePageDialog } from "@app/widgets/dialog-shell/closePageDialog";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { PageRangeField, usePageRangeText } from "@app/widgets/dialog-shell/PageRangeField";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { hasCustomLabels, type LabelStyle, pageLabels } from "@quorvel/editing/pages/sequence/labelTexts";
import { useEffect, useMemo, useState } from "react";
import {
  firstNumber,
  LABEL_STYLE_CHOICES,
  labelInText,
  labelledByTexts,
  numberedPages,
  presentNumbering,
} from "./newLabels";

const SHOWN_LABELS = 6;
const MAX_PREFIX = 40;
const PLAIN: { readonly style: LabelStyle; readonly prefix: string; readonly start: string } = {
  style: "decimal",
  prefix: "",
  start: "1",
};

interface PageLabelsDialogProps {
  readonly pages: readonly PageNumber[];
  readonly box?: PageDialogState["box"];
}

/** Numbers pages anew, or names them by what is written at one place of each. */
export function PageLabelsDialog({ pages: firstPages, box }: PageLabelsDialogProps) {
  const count = useAppStore(({ doc }) => doc.pages.length);
  const range = usePageRangeText(firstPages);
  const { pages } = range;
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const ranges = usePagePanelStore(({ facts }) => facts?.labelRanges);
  /** What the person has chosen. The rest is as the pages have it. */
  const [chosen, setChosen] = useState<Partial<typeof PLAIN>>({});
  const texts = useTextsInBox(pages, box);

  const present = useMemo(() => ranges && presentNumbering({ ranges, count }, pages), [ranges, count, pages]);
  const { style, prefix, start } = {
    ...(present ? { style: present.style, prefix: present.prefix, start: `${present.first}` } : PLAIN),
    ...chosen,
  };
  const newRanges = useMemo(() => {
    if (pages.length === 0 || !ranges) return null; // the other pages would lose theirs
    const known = { ranges, count };
    if (box) return texts && labelledByTexts(known, pages, texts);
    return numberedPages(known, pages, { style, prefix, first: firstNumber(start) });
  }, [pages, ranges, count, box, texts, style, prefix, start]);
  const labels = newRanges ? pageLabels(count, newRanges) : range.labels;

  const closeWhenDone = (isDone: boolean) => isDone && closePageDialog();
  return (
    <DialogShell
      title="Page labels"
      onClose={closePageDialog}
      footer={
        <>
          {hasCustomLabels(range.labels) && (
            <Button disabled={isBusy} onClick={() => void setLabels([], "Reset page labels").then(closeWhenDone)}>
              Reset to numbers
            </Button>
          )}
          <span className="fill" />
          <Button onClick={closePageDialog}>Cancel</Button>
          <Button
            kind="primary"
            takesEnter
            busy={isBusy}
            disabled={!newRanges}
            onClick={() => newRanges && void setLabels(newRanges).then(closeWhenDone)}
          >
            Apply
          </Button>
        </>
      }
    >
      <PageRangeField label="Pages" range={range} />
      {box ? (
        <div className="read-labels">
          <ReadingState texts={texts} />
          <Button disabled={pages.length === 0} onClick={() => startBox("labels", pages)}>
            Draw again
          </Button>
          <Button onClick={() => pagePanelStore.set({ dialog: { kind: "labels", pages } })}>Number instead</Button>
        </div>
      ) : (
        <>
          <Field label="Style">
            <Choice
              label="Style"
              value={style}
              onChange={(value) => setChosen({ ...chosen, style: value })}
              choices={LABEL_STYLE_CHOICES}
            />
          </Field>
          <Field label="Prefix">
            <input
              className="input"
              placeholder="M-"
              maxLength={MAX_PREFIX}
              value={prefix}
              onChange={(event) => setChosen({ ...chosen, prefix: event.target.value })}
            />
          </Field>
          <Field label="Start at">
            <input
              className="input"
              type="number"
              min={1}
              disabled={style === "none"}
              value={start}
              onChange={(event) => setChosen({ ...chosen, start: event.target.value })}
            />
          </Field>
          <Button icon="labelsFromText" disabled={pages.length === 0} onClick={() => startBox("labels", pages)}>
            Read labels from a box on the drawing
          </Button>
        </>
      )}
      <p className="label-preview" aria-live="polite">
        {pages.slice(0, SHOWN_LABELS).map((page) => (
          <span key={page} className="chip">
            {labels[page - 1] || "(blank)"}
          </span>
        ))}
        {pages.length > SHOWN_LABELS && <span className="quiet">and {pages.length - SHOWN_LABELS} more</span>}
      </p>
    </DialogShell>
  );
}

function ReadingState({ texts }: { readonly texts: readonly string[] | null }) {
  const progress = usePagePanelStore((state) => state.progress);
  const reading = progress ? `Reading ${progress.done + 1} of ${progress.total}` : "Reading";
  return (
    <span className="fill quiet" role="status">
      {texts ? readText(texts) : reading}
    </span>
  );
}

function readText(texts: readonly string[]): string {
  const empty = texts.filter((text) => !labelInText(text)).length;
  if (empty === 0) return "Labels read from the box on each page";
  return `No label in the box on ${empty} of ${countText(texts.length, "page")}, which ${empty === 1 ? "keeps its" : "keep their"} own`;
}

/** What is written inside the box on each page; null until it is read. */
function useTextsInBox(pages: readonly PageNumber[], box: PageDialogState["box"]): readonly string[] | null {
  const key = pages.join();
  const [read, setRead] = useState<{ readonly key: string; readonly texts: readonly string[] } | null>(null);
  useEffect(() => {
    if (!box || !key) return;
    let isWanted = true;
    void textsInBox(key.split(",").map(Number), box, () => isWanted).then((texts) => {
      if (isWanted) setRead({ key, texts });
    });
    return () => {
      isWanted = false;
      pagePanelStore.set({ progress: null });
    };
  }, [key, box]);
  return read?.key === key ? read.texts : null;
}
