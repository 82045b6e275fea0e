/*
 * Lists the built-in stamps, the seal stamp and the person's own, lets one be picked for the stamp
 * tool, and offers to make, edit, delete, export and import their own. Those live in the model's
 * store, to which the list subscribes, so a change made there comes back as a new render. The
 * choice belongs to the parent and is passed up as a prefixed id.
 */
import "./stamps.css";
import { downloadBlob } from "@app/drawings/exporting/downloads";
import { builtInStamps, DYNAMIC_STAMP_PREFIX, unsignedSealStamp } from "@app/model/stamps/builtInStamps";
import {
  areCustomStampsKept,
  customStamps,
  deleteCustomStamp,
  mergeCustomStamps,
  onCustomStampsChange,
  STAMP_FILE_MAX_BYTES,
} from "@app/model/stamps/customStamps";
import type { DynamicStamp } from "@app/model/stamps/dynamicStamp";
import { readStampFile, writeStampFile } from "@app/model/stamps/stampFile";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { useState, useSyncExternalStore } from "react";
import { DynamicStampEditor } from "./DynamicStampEditor";

/**
 * Ends two sentences, one about a saved stamp and one about imported ones, so it has to read on
 * after "is" as well as after "are".
 */
const UNKEPT = "there until you close this window: the browser has no room to keep it.";

interface DynamicStampListProps {
  /** What the stamp tool places now. */
  readonly chosen: string;
  /** Empty once the chosen stamp is deleted. */
  readonly onPick: (choice: string) => void;
}

/** The stamps that fill themselves in, and what people do with their own. */
export function DynamicStampList({ chosen, onPick }: DynamicStampListProps) {
  // React compares these snapshots by identity, so customStamps has to return the same array until
  // the list changes, or rendering would not end.
  const own = useSyncExternalStore(onCustomStampsChange, customStamps);
  // Null while the dialog is closed, "new" for an empty one, otherwise the stamp being edited.
  const [edited, setEdited] = useState<DynamicStamp | "new" | null>(null);
  const choiceOf = ({ id }: DynamicStamp) => `${DYNAMIC_STAMP_PREFIX}${id}`;
  const pick = (stamp: DynamicStamp) => onPick(choiceOf(stamp));
  const remove = (stamp: DynamicStamp) => {
    deleteCustomStamp(stamp.id);
    // The tool must not keep the id of a stamp that is gone, but deleting another stamp leaves the
    // choice alone.
    if (chosen === choiceOf(stamp)) onPick("");
  };
  return (
    <section className="stamp-section">
      <ul className="dynamic-stamps" aria-label="Dynamic stamps">
        {[...builtInStamps, unsignedSealStamp, ...own].map((stamp) => (
          <li key={stamp.id}>
            <button
              type="button"
              className="dynamic-stamp"
              style={{ color: stamp.colour }}
              aria-pressed={chosen === choiceOf(stamp)}
              onClick={() => pick(stamp)}
            >
              {stamp.label}
            </button>
            {!stamp.builtin && (
              <>
                <BarButton
                  small
                  icon="rename"
                  label={`Edit ${stamp.label}`}
                  help="Edit"
                  onClick={() => setEdited(stamp)}
                />
                <BarButton
                  small
                  icon="trash"
                  label={`Delete ${stamp.label}`}
                  help="Delete"
                  onClick={() => remove(stamp)}
                />
              </>
            )}
          </li>
        ))}
      </ul>
      <p className="hint">Name, date and time are filled in when you place the stamp.</p>
      <div className="stamp-actions">
        <Button onClick={() => setEdited("new")}>New stamp</Button>
        <Button disabled={own.length === 0} onClick={exportStamps}>
          Export
        </Button>
        <FileButton label="Import stamps" accept="application/json,.json" onPick={importStamps}>
          Import
        </FileButton>
      </div>
      {edited && (
        <DynamicStampEditor
          stamp={edited === "new" ? null : edited}
          onClose={() => setEdited(null)}
          onSaved={(stamp) => {
            // The stamp is in the list by now, even if the browser could not keep it, so it is
            // picked in either case and the warning follows.
            setEdited(null);
            pick(stamp);
            if (!areCustomStampsKept()) showToast(`The stamp is ${UNKEPT}`, "error");
          }}
        />
      )}
    </section>
  );
}

/**
 * Only the person's own stamps are written, not the built-in ones.
 */
function exportStamps(): void {
  downloadBlob(writeStampFile(customStamps()), "quorvel-stamps.json", "application/json", null);
}

async function importStamps([file]: readonly File[]): Promise<void> {
  // Checked before the text is read, so that a huge file is not loaded into memory.
  if (file.size > STAMP_FILE_MAX_BYTES) {
    showToast("That file is too large for a stamp file (256 KB at most).", "error");
    return;
  }
  try {
    const read = readStampFile(await file.text());
    if (!read.ok) {
      showToast(read.reason, "error");
      return;
    }
    // A file with two good stamps and one bad entry has 1 skipped, so 1 + 2 - 2 = 1 is left out.
    // With room for only one of the two it is 1 + 2 - 1 = 2.
    const taken = mergeCustomStamps(read.stamps);
    // Those that a full list had no room for are left out as well.
    const leftOut = read.skipped + read.stamps.length - taken;
    const added = `${countText(taken, "stamp")} added${leftOut > 0 ? `, ${leftOut} left out` : ""}.`;
    // With nothing taken in there is nothing to lose, so no warning about keeping is due.
    if (taken === 0 || areCustomStampsKept()) showToast(added);
    else showToast(`${added} They are ${UNKEPT}`, "error");
  } catch (error) {
    reportEngineFailure("Importing the stamps", error);
  }
}
