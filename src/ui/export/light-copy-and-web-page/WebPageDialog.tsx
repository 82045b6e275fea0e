/*
 * Collects an address and page settings, then has addWebPage read the page and either open it as a
 * new drawing or insert it. All settings sit in one request object that the fields patch through
 * `change`. Each start gets its own AbortController, kept in a ref so that unmounting can abort
 * the run. A sentence from addWebPage is shown as an error and leaves the dialog open for another
 * try; null closes it.
 */
import "../../document-tools/documentTools.css";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import type { WebPageRequest } from "@quorvel/core/bridge/shell";
import { useEffect, useRef, useState } from "react";
import { type WebPageTarget, webPageDialog } from "./openWebPageDialog";
import { addWebPage } from "./webPages";

const SIZES = (["A4", "Letter", "A3"] as const).map((value) => ({ value, label: value }));
const ORIENTATIONS = [
  { value: "portrait", label: "Portrait" },
  { value: "landscape", label: "Landscape" },
] as const;
const MARGINS = [
  { value: "none", label: "None" },
  { value: "narrow", label: "Narrow" },
  { value: "normal", label: "Normal" },
] as const;

const START: WebPageRequest = { url: "https://", size: "A4", landscape: false, margin: "normal", backgrounds: true };

const close = () => webPageDialog.show(null);

/** Makes pages of a web page. Closing the dialog while it is read drops them. */
export function WebPageDialog({ target }: { readonly target: WebPageTarget }) {
  const [request, setRequest] = useState(START);
  const [isWorking, setIsWorking] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // A ref and not state: the cleanup below has to see the newest controller, and changing it needs
  // no new render.
  const control = useRef<AbortController | null>(null);
  // Runs on unmount only. The ref is read at that moment, so it aborts the run under way, or does
  // nothing if none was started.
  useEffect(() => () => control.current?.abort(), []);
  // Merges into the latest state, not the rendered one, so two changes in a row do not undo each
  // other.
  const change = (changed: Partial<WebPageRequest>) => setRequest((before) => ({ ...before, ...changed }));
  const url = request.url.trim();
  const isAddress = /^https?:\/\/\S/i.test(url);

  const start = async () => {
    if (isWorking || !isAddress) return;
    const controller = new AbortController();
    control.current = controller;
    setIsWorking(true);
    setError(null);
    // The trimmed address replaces the typed one, so what is checked is also what is printed and
    // noted in the file.
    const failure = await addWebPage(target, { ...request, url }, controller.signal);
    // An aborted run also gives null, which would look like success below and call `close` on a
    // dialog that may have been opened again since.
    if (controller.signal.aborted) return;
    setIsWorking(false);
    if (failure) setError(failure);
    else close();
  };
  return (
    <DialogShell
      title="Web page"
      onClose={close}
      outlivesDrawing={target.mode === "create"}
      holdsBackdrop={isWorking}
      footer={
        <DialogButtons onCancel={close} busy={isWorking} disabled={!isAddress} onClick={() => void start()}>
          {isWorking ? "Reading..." : target.mode === "create" ? "Create" : "Insert"}
        </DialogButtons>
      }
    >
      <fieldset className="document-tool" disabled={isWorking}>
        <Field label="Address">
          <input
            className="input"
            type="url"
            value={request.url}
            spellCheck={false}
            autoComplete="off"
            onChange={({ target: field }) => change({ url: field.value })}
          />
        </Field>
        <div className="columns">
          <Field label="Size">
            <Choice label="Size" value={request.size} choices={SIZES} onChange={(size) => change({ size })} />
          </Field>
          <Field label="Orientation">
            <Choice
              label="Orientation"
              value={request.landscape ? "landscape" : "portrait"}
              choices={ORIENTATIONS}
              onChange={(orientation) => change({ landscape: orientation === "landscape" })}
            />
          </Field>
          <Field label="Margins">
            <Choice
              label="Margins"
              value={request.margin}
              choices={MARGINS}
              onChange={(margin) => change({ margin })}
            />
          </Field>
        </div>
        <CheckRow
          label="Print backgrounds"
          value={request.backgrounds}
          onChange={(backgrounds) => change({ backgrounds })}
        />
      </fieldset>
      {error && <Notice tone="error" text={error} />}
    </DialogShell>
  );
}
