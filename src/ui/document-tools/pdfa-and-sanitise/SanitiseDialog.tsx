/*
 * Lets the person tick which kinds of hidden information to take out of the open drawing, runs the
 * removal, and then reports the outcome in the same dialog. Its state turns on `result`: while
 * that is null, the check rows, the signature check and the Remove button show; once it is set, a
 * table of counts takes their place and Close is the way out. The ticks and the guard's permission
 * go together to sanitiseOpenDrawing, and its answer is stored as the result. A null answer
 * therefore leaves the person on the check rows with the ticks as they were.
 */
import "../documentTools.css";
import { SANITISE_LABELS } from "@app/commands/document-tools/commands/sanitiseLabels";
import { partialCheckText, sanitiseOpenDrawing } from "@app/commands/document-tools/commands/sanitising";
import { openDocToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { countText } from "@app/model/wording";
import type { FormFieldRow } from "@app/state/app-store/appState";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow } from "@app/widgets/field/choices";
import { Notice } from "@app/widgets/notices";
import type { SanitiseCategory, SanitiseResult } from "@quorvel/editing/pages/hidden-information/sanitise/sanitise";
import { useState } from "react";
import { SignedCheck, useSignedChangeGuard } from "../stamps/signedChangeGuard";

/** In the order in which people think of them. */
const CATEGORIES: readonly SanitiseCategory[] = [
  "metadata",
  "markups",
  "attachments",
  "scripts",
  "layers",
  "hiddenText",
  "overlapping",
  "outsidePage",
  "forms",
  "bookmarks",
  "links",
];
/**
 * Starts with a space because remarks are glued straight onto the category's label.
 */
const OCR_REMARK = " (includes OCR text, so search stops working)";

const close = () => openDocToolDialog(null);

/** Buttons and signatures say nothing that somebody filled in. */
const isAnswered = ({ type, value }: FormFieldRow) => value !== "" && !["button", "signature"].includes(type);

/** Takes out what readers of the drawing don't see, but what goes out with its file. */
export function SanitiseDialog() {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const guard = useSignedChangeGuard();
  // Everything starts ticked. The cast is needed because Object.fromEntries forgets the key type,
  // so the compiler does not notice a category that is absent from CATEGORIES: it would get no
  // row, and its choice would be undefined.
  const [choices, setChoices] = useState(
    () => Object.fromEntries(CATEGORIES.map((category) => [category, true])) as Record<SanitiseCategory, boolean>,
  );
  // The type leaves out `bytes`, as the table needs just the counts and the notices.
  const [result, setResult] = useState<Omit<SanitiseResult, "bytes"> | null>(null);
  // Gives a number and not the filtered list, which would be a new array on each call. A text
  // field with "A-101", an empty text field and a filled signature field count as 1 answer.
  const answers = useAppStore(({ formFields }) => formFields.filter(isAnswered).length);
  // Categories without an entry fall back to an empty remark where the label is built. With no
  // answers the forms remark is empty too, so the row does not warn about a loss that cannot
  // happen.
  const remarks: Partial<Record<SanitiseCategory, string>> = {
    hiddenText: OCR_REMARK,
    forms: answers > 0 ? ` (removes ${countText(answers, "answer")})` : "",
  };
  const isAnyChosen = CATEGORIES.some((category) => choices[category]);
  const remove = async () => setResult(await sanitiseOpenDrawing(choices, guard.allow));
  return (
    <DialogShell
      title="Remove hidden information"
      onClose={close}
      footer={
        <>
          <span className="fill" />
          <Button onClick={close}>{result ? "Close" : "Cancel"}</Button>
          {!result && (
            <Button
              kind="primary"
              busy={isBusy}
              disabled={!isReady || !isAnyChosen || guard.blocked}
              onClick={() => void remove()}
            >
              Remove
            </Button>
          )}
        </>
      }
    >
      <div className="document-tool">
        {result ? (
          <RemovedTable result={result} />
        ) : (
          <div>
            {CATEGORIES.map((category) => (
              <CheckRow
                key={category}
                label={`${SANITISE_LABELS[category]}${remarks[category] ?? ""}`}
                value={choices[category]}
                onChange={(isChosen) => setChoices({ ...choices, [category]: isChosen })}
              />
            ))}
          </div>
        )}
        {!result && <SignedCheck guard={guard} label="This drawing is signed. Go ahead (the signature is removed)" />}
      </div>
    </DialogShell>
  );
}

/**
 * The rows follow the entries of `removed`, not the ticks, so a category shows up here when the
 * result has a count for it, even a count of 0 ("none found"). An absent `unread` counts as 0 and
 * shows no notice.
 */
function RemovedTable({
  result: { removed, unread = 0, partial },
}: {
  readonly result: Omit<SanitiseResult, "bytes">;
}) {
  // Widened to string keys because Object.entries gives plain strings. Signatures are not among
  // the categories to tick, so their label is added here.
  const labels: Readonly<Record<string, string>> = { ...SANITISE_LABELS, signatures: "Signatures" };
  const left =
    unread === 1
      ? "1 part was left as it is because it could not be read."
      : `${unread} parts were left as they are because they could not be read.`;
  return (
    <>
      <table className="table" aria-label="What was removed">
        <tbody>
          {Object.entries(removed).map(([category, count]) => (
            <tr key={category}>
              <td>{labels[category]}</td>
              <td className="number">{count > 0 ? `${count} removed` : "none found"}</td>
            </tr>
          ))}
        </tbody>
      </table>
      {unread > 0 && <Notice tone="warn" text={left} />}
      {partial && <Notice tone="warn" text={partialCheckText(partial)} />}
    </>
  );
}
