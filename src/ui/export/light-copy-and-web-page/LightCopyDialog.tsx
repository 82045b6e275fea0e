/*
 * Lets a person choose how the drawing in front is simplified, makes the copy in memory, and saves
 * it only on a second click. The choices go through `make` to makeLightCopy, whose answer lands in
 * `result`. A result locks the choices, swaps the footer button from making to saving and feeds
 * the table of changes. `save` then hands the same bytes to keepCopy, and the name it gives back
 * ends the sequence by removing the button.
 */
import "../../document-tools/documentTools.css";
import { keepCopy } from "@app/drawings/exporting/keepCopy";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow } from "@app/widgets/field/choices";
import { useState } from "react";
import { byteText } from "../../document-tools/file-size/sizeTexts";
import { NumberInput } from "../../document-tools/NumberInput";
import { SignedCheck, useSignedChangeGuard } from "../../document-tools/stamps/signedChangeGuard";
import { exportDialog } from "../dialogs/exportDialogs";
import { type LightDrawing, makeLightCopy } from "./lightCopy";

/**
 * Puts the shared dialog switch back to null. It passes no abort signal on, so a copy that is
 * being made runs to its end.
 */
const close = () => exportDialog.show(null);

/** Saves a copy of the drawing with simpler linework. */
export function LightCopyDialog() {
  // Making needs a drawing that is ready and no job in the page panel. Saving checks neither,
  // since by then the bytes exist in `result`.
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const guard = useSignedChangeGuard();
  const [outside, setOutside] = useState(true);
  const [isFlattened, setIsFlattened] = useState(false);
  // In points, and used only while flattening is on. The value survives switching the box off and
  // on, because the state lives here and not in the input that disappears.
  const [maxSize, setMaxSize] = useState(2);
  const [dpi, setDpi] = useState(200);
  const [isWorking, setIsWorking] = useState(false);
  // Null until a copy was made. Once set, it keeps the fieldset disabled, so the choices on screen
  // stay the ones that the copy was made with.
  const [result, setResult] = useState<LightDrawing | null>(null);
  // Set only after keepCopy gave something back. Until then an existing result holds the backdrop,
  // so that an unsaved copy is not lost to a stray click.
  const [savedAs, setSavedAs] = useState<string | null>(null);

  const make = async () => {
    setIsWorking(true);
    // Null switches the flattening step off in makeLightCopy. The resolution is made whole, so
    // 149.6 becomes 150, while the size may stay a fraction such as 0.5.
    const flatten = isFlattened ? { maxSize, dpi: Math.round(dpi) } : null;
    // Null means that no copy was made. The footer then still offers "Make copy", and the choices
    // open again for another try.
    setResult(await makeLightCopy({ outside, flatten, allowSigned: guard.allow }));
    setIsWorking(false);
  };
  // Takes the result as an argument instead of reading the state, which spares a null check and
  // ties the save to the copy that the button was drawn for.
  const save = async ({ drawing, bytes, name, lacksHidden }: LightDrawing) => {
    setIsWorking(true);
    // The busy state ends in `finally`, so a save that throws does not leave the dialog locked.
    const kept = await keepCopy(drawing, bytes, name, "pdf", lacksHidden).finally(() => setIsWorking(false));
    // Without a kept file `savedAs` stays null, and "Save copy" remains there to be pressed again.
    if (kept) setSavedAs(kept.name);
  };
  return (
    <DialogShell
      title="Make light copy"
      onClose={close}
      holdsBackdrop={isWorking || (result !== null && !savedAs)}
      footer={
        <>
          <span className="fill" />
          <Button onClick={close}>{result ? "Close" : "Cancel"}</Button>
          {savedAs ? null : result ? (
            <Button kind="primary" disabled={isWorking} onClick={() => void save(result)}>
              Save copy
            </Button>
          ) : (
            <Button
              kind="primary"
              busy={isWorking}
              disabled={!isReady || isBusy || guard.blocked}
              onClick={() => void make()}
            >
              {isWorking ? "Making copy..." : "Make copy"}
            </Button>
          )}
        </>
      }
    >
      <div className="document-tool">
        <p>
          A new file with simpler linework. The open drawing does not change. Text stays searchable; markups,
          measurements and scales stay as they are.
        </p>
        <p className="quiet">
          Runs of small lines drawn the same way are joined into one path, also inside blocks and xrefs, and lines drawn
          twice and empty paths are dropped. The copy is never larger than the drawing, unless small detail is flattened
          to a picture.
        </p>
        <fieldset disabled={isWorking || result !== null}>
          <CheckRow label="Drop items past the sheet edge" value={outside} onChange={setOutside} />
          <CheckRow label="Flatten small detail to a picture" value={isFlattened} onChange={setIsFlattened} />
          {isFlattened && (
            <div className="line">
              Smaller than
              <NumberInput
                label="Largest size of small detail in points"
                value={maxSize}
                least={0.1}
                most={100}
                step="any"
                onChange={setMaxSize}
              />
              pt, at
              <NumberInput
                label="Resolution of the picture in dpi"
                value={dpi}
                least={50}
                most={600}
                step={50}
                onChange={setDpi}
              />
              dpi
            </div>
          )}
          <SignedCheck guard={guard} label="This drawing is signed. Go ahead (the copy will not be signed)" />
        </fieldset>
        {result && <LightCopyResult result={result} savedAs={savedAs} />}
      </div>
    </DialogShell>
  );
}

/**
 * Shows the rows of reportRows, with the saved name as a last row once there is one. The labels
 * double as React keys, so no two rows may share a label.
 */
function LightCopyResult({ result, savedAs }: { readonly result: LightDrawing; readonly savedAs: string | null }) {
  // Tested against undefined and not for truth: a report with nothing unread has to leave the
  // field out, as joinedReport does, or the text would speak of 0 parts.
  const { unread } = result.report;
  return (
    <section aria-label="What changed" role="status">
      <table className="table" aria-label="The light copy">
        <tbody>
          {[...reportRows(result), ...(savedAs ? [["Saved as", savedAs] as const] : [])].map(([what, value]) => (
            <tr key={what}>
              <td>{what}</td>
              <td className="number">{value}</td>
            </tr>
          ))}
        </tbody>
      </table>
      {unread !== undefined && (
        <p className="quiet">
          {unread === 1
            ? "1 part was left as it is because it could not be read."
            : `${unread} parts were left as they are because they could not be read.`}
        </p>
      )}
      {result.note && <p className="quiet">{result.note}</p>}
    </section>
  );
}

/**
 * The locale is fixed, so 12345 reads "12,345" whatever language the browser is set to, in line
 * with the English labels.
 */
const grouped = (count: number) => count.toLocaleString("en-GB");

/**
 * Turns the counts into label and text pairs in the order shown. Rows that depend on a condition
 * are pushed between the fixed ones, so moving a push moves its row.
 */
function reportRows({ report, flatten }: LightDrawing): (readonly [what: string, value: string])[] {
  const { bytesBefore, bytesAfter, kept, skippedPages } = report;
  // Zero or negative when the copy did not shrink, which flattening can cause. From 5000 to 4000
  // bytes saves 1000; from 5000 to 5200 gives -200 and reads "no smaller".
  const saved = bytesBefore - bytesAfter;
  const change = saved > 0 ? `${byteText(saved)} smaller` : "no smaller";
  const rows: (readonly [string, string])[] = [
    ["Size", `${byteText(bytesBefore)} to ${byteText(bytesAfter)}, ${change}`],
  ];
  if (kept) rows.push(["Copy", "The same as the drawing (a rewrite would not be smaller)"]);
  rows.push(
    ["Blocks and xrefs simplified", grouped(report.formsLightened)],
    ["Lines joined", grouped(report.pathsJoined)],
    ["Duplicates dropped", grouped(report.duplicates)],
    ["Empty paths dropped", grouped(report.noOps)],
  );
  // Null when flattening was not asked for, and then the row is missing. With 900 items on one
  // page it reads "900 on 1 page".
  if (flatten) {
    const { itemsFlattened, pagesFlattened } = flatten;
    const pages = `${grouped(pagesFlattened)} ${pagesFlattened === 1 ? "page" : "pages"}`;
    rows.push(["Small items in a picture", `${grouped(itemsFlattened)} on ${pages}`]);
  }
  rows.push(["Past the sheet edge", grouped(report.outsideBox)]);
  if (skippedPages > 0) rows.push(["Pages left as they were", `${grouped(skippedPages)} (too large to check)`]);
  return rows;
}
