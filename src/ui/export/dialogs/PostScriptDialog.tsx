/*
 * Shows the choices for a PostScript file and starts the export. The options live in this
 * component and are passed whole to `saveAsPostScript`, together with the signal and progress
 * callback that `useExportRun` supplies. While a run is on, the fields are disabled and the
 * progress is shown, but Cancel still works because `close` aborts the run. The module that writes
 * the file is loaded inside the run, so a failure to load it is reported like any other failed
 * export.
 */
import "../../document-tools/documentTools.css";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { parsePictureRange } from "@quorvel/convert/pictures/pictureOptions";
import { POSTSCRIPT_LIMITS } from "@quorvel/convert/pictures/rasterPostScript";
import { useState } from "react";
import type { PostScriptChoice } from "../postScriptPages";
import { PageProgress, PagesField, ResolutionFields } from "./PageChoice";
import { useExportRun } from "./useExportRun";

/**
 * These values are text while the options hold the level as a number, so the `Choice` below
 * converts in both directions.
 */
const LEVELS = [
  { value: "3", label: "Level 3 (smaller)" },
  { value: "2", label: "Level 2 (older printers)" },
] as const;

/**
 * An empty range means all pages.
 */
const START: PostScriptChoice = { level: 3, dpi: POSTSCRIPT_LIMITS.defaultDpi, range: "", vector: false };

/** Saves pages of the drawing for printers. */
export function PostScriptDialog() {
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  const { running, canStart, start, close } = useExportRun();
  const [options, setOptions] = useState(START);
  // Merging into the state as it is when the update is applied keeps earlier changes that haven't
  // been rendered yet.
  const change = (changed: Partial<PostScriptChoice>) => setOptions((before) => ({ ...before, ...changed }));
  // False for null as well as for an empty list; either one disables the save button.
  const hasPages = Boolean(parsePictureRange(options.range, pageCount)?.length);
  return (
    <DialogShell
      title="Save as PostScript"
      onClose={close}
      holdsBackdrop={running !== null}
      footer={
        <DialogButtons
          onCancel={close}
          busy={running !== null}
          disabled={!canStart || !hasPages}
          onClick={() => void start(async (run) => (await import("../savePostScript")).saveAsPostScript(options, run))}
        >
          {running ? "Saving..." : "Save .ps"}
        </DialogButtons>
      }
    >
      <fieldset className="document-tool" disabled={running !== null}>
        <Field label="Level">
          <Choice
            label="PostScript level"
            value={options.level === 3 ? "3" : "2"}
            choices={LEVELS}
            onChange={(level) => change({ level: level === "3" ? 3 : 2 })}
          />
        </Field>
        <PagesField range={options.range} onChange={(range) => change({ range })} />
        <CheckRow label="Vector where possible" value={options.vector} onChange={(vector) => change({ vector })} />
        <ResolutionFields dpi={options.dpi} most={POSTSCRIPT_LIMITS.maxDpi} onChange={(dpi) => change({ dpi })} />
        {running && <PageProgress running={running} />}
      </fieldset>
    </DialogShell>
  );
}
