/*
 * Form parts shared by the dialogs that save pages as pictures or as PostScript: a page range, a
 * resolution and the progress of a run. The two fields take their value as a prop and hand changes
 * back through `onChange`, so the options stay in the state of the dialog. The dialogs parse the
 * same range text themselves to decide whether saving may start, while the parsing here only feeds
 * the hint and the error.
 */
import { useSheetLabels } from "@app/state/panel-stores/hooks";
import { chosenSheetsText } from "@app/widgets/dialog-shell/chosenSheetsText";
import { useNumberedRange } from "@app/widgets/dialog-shell/useNumberedRange";
import { Segments } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Progress } from "@app/widgets/notices";
import { PICTURE_LIMITS, parsePictureRange } from "@quorvel/convert/pictures/pictureOptions";
import { NumberInput } from "../../document-tools/NumberInput";
import type { RunState } from "./useExportRun";

const USUAL_DPI = [72, 150, 300].map((value) => ({ value, label: String(value) }));

interface PagesFieldProps {
  readonly range: string;
  readonly onChange: (range: string) => void;
}

/** The pages to save as they are typed. */
export function PagesField({ range, onChange }: PagesFieldProps) {
  const labels = useSheetLabels();
  const count = labels.length;
  // A null result is turned into an empty list, so the one length test below covers both and shows
  // the error.
  const pages = parsePictureRange(range, count) ?? [];
  const { maxPages } = PICTURE_LIMITS;
  const refusal =
    count > maxPages ? `Choose up to ${maxPages} pages of the drawing.` : "These pages are not in the drawing.";
  return (
    <Field label="Pages" hint={chosenSheetsText(pages, labels)} error={pages.length === 0 ? refusal : null}>
      <input
        className="input"
        aria-label="Pages to save"
        placeholder={`All (1-${count})`}
        spellCheck={false}
        autoComplete="off"
        {...useNumberedRange(range, onChange)}
      />
    </Field>
  );
}

interface ResolutionFieldsProps {
  readonly dpi: number;
  /**
   * The highest dpi depends on the caller, as PostScript and pictures each pass their own limit;
   * the lowest is `minDpi` for both.
   */
  readonly most: number;
  readonly onChange: (dpi: number) => void;
}

export function ResolutionFields({ dpi, most, onChange }: ResolutionFieldsProps) {
  return (
    <div className="columns">
      <Field label="Resolution (dpi)">
        <NumberInput
          label="Resolution in dpi"
          value={dpi}
          least={PICTURE_LIMITS.minDpi}
          most={most}
          onChange={onChange}
        />
      </Field>
      <Segments label="Usual resolutions" value={dpi} choices={USUAL_DPI} onChange={onChange} />
    </div>
  );
}

/** Nothing until it is known how many pages there are. */
export function PageProgress({ running: { done, count } }: { readonly running: RunState }) {
  // `useExportRun` starts with a count of 0 until the first progress call. The label names the
  // page after those done: with 1 of 3 done it reads "Page 2 of 3", and with 3 of 3 the `Math.min`
  // keeps it from reading "Page 4 of 3".
  if (count === 0) return null;
  return <Progress label={`Page ${Math.min(done + 1, count)} of ${count}`} text="" done={done} total={count} />;
}
