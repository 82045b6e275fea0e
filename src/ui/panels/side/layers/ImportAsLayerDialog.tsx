/*
 * Collects what is needed to bring a page of a PDF or a picture into the drawing as a layer, and
 * hands it over as one request. The choices are kept apart from the values in effect: the name and
 * the target are worked out on each render from what was typed or picked and from the file. So a
 * new file changes the suggestion without overwriting a choice. The dialog closes itself after a
 * successful import and otherwise stays open with its entries.
 */
import { importAsLayer, type LayerSource } from "@app/commands/pages/drawingLayers";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { NumberInput } from "@app/ui/document-tools/NumberInput";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Choice, RadioRows, Segments } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { useState } from "react";

/**
 * Holds for typed names through the field's own limit, and for names taken from a file by cutting
 * them.
 */
const MAX_NAME = 120;
const MAX_PAGE = 100_000;

/**
 * "existing" sends the id of a layer along, "own" asks for the file's layers to be copied, and
 * "new" does neither.
 */
type Target = "new" | "existing" | "own";

/** Draws a page of another file, or a picture, on the page in view, as a layer that can be shown and hidden. */
export function ImportAsLayerDialog({ onClose }: { readonly onClose: () => void }) {
  // Groups are left out, so the existing layer to import into is never one of them.
  const layers = useAppStore((state) => state.pdfLayers).filter(({ group }) => !group);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const [file, setFile] = useState<File | null>(null);
  // Null means that nothing was typed, which differs from an emptied field.
  const [typedName, setTypedName] = useState<string | null>(null);
  // Until something is typed the name follows the file, so "Roof.pdf" suggests "Roof". An emptied
  // field stays empty here, because "" is not null, and falls back to the file's name when the
  // import is run.
  const name = typedName ?? (file ? stemOf(file) : "");
  const [chosenTarget, setTarget] = useState<Target>("new");
  // Read once, when the dialog opens. With no layers it is "", which keeps the Import button
  // disabled for that target.
  const [into, setInto] = useState(layers[0]?.id ?? "");
  const [sourcePage, setSourcePage] = useState(1);
  const [position, setPosition] = useState<LayerSource["position"]>("centre");
  const [size, setSize] = useState<LayerSource["size"]>("fit");
  // Judged by the ending of the name in any case of letters, so "PLAN.JPG" is a picture. With no
  // file chosen it is false.
  const isPicture = file !== null && /\.(png|jpe?g)$/i.test(file.name);
  // A picture has no layers of its own, so "own" turns into "new" for it. The choice itself is
  // kept and counts again once a PDF is picked.
  const target = isPicture && chosenTarget === "own" ? "new" : chosenTarget;

  const run = () => {
    if (!file) return;
    // A picture is sent with page 1, whatever page number was entered for a PDF before. The
    // layer's id is included just for an existing target, so a layer picked earlier doesn't slip
    // into a request for a new one.
    const request = {
      ...{ file, position, size, name: name.trim() || stemOf(file), sourcePage: isPicture ? 1 : sourcePage },
      ...{ copyLayers: target === "own", ...(target === "existing" && { into }) },
    };
    // A result that isn't true leaves the dialog open, so that the import can be tried again
    // without entering everything anew.
    void importAsLayer(request).then((isDone) => isDone && onClose());
  };
  return (
    <DialogShell
      title="Import as layer"
      onClose={onClose}
      footer={
        <DialogButtons
          onCancel={onClose}
          busy={isBusy}
          disabled={!file || (target === "existing" && !into)}
          onClick={run}
        >
          Import
        </DialogButtons>
      }
    >
      <Field label="PDF or picture">
        <input
          className="input"
          type="file"
          accept=".pdf,.png,.jpg,.jpeg"
          onClick={({ currentTarget }) => {
            // A browser reports no change when the same path is picked twice, unless the field was
            // emptied in between. The file in state is dropped too, so that it agrees with the
            // empty field if the picker is cancelled.
            currentTarget.value = ""; // so that the same file can be picked again, saved anew
            setFile(null);
          }}
          onChange={(event) => setFile(event.target.files?.[0] ?? null)}
        />
      </Field>
      <RadioRows
        label="Import as"
        value={target}
        onChange={setTarget}
        choices={[
          { value: "new", label: "A new layer" },
          { value: "existing", label: "An existing layer", disabled: layers.length === 0 },
          { value: "own", label: "The file's own layers", disabled: isPicture },
        ]}
      />
      {target === "existing" ? (
        <Field label="Layer">
          <Choice
            label="Layer"
            value={into}
            choices={layers.map((layer) => ({ value: layer.id, label: layer.name }))}
            onChange={setInto}
          />
        </Field>
      ) : (
        <Field label={target === "own" ? "Group name" : "Layer name"}>
          <input
            className="input"
            maxLength={MAX_NAME}
            value={name}
            onChange={(event) => setTypedName(event.target.value)}
          />
        </Field>
      )}
      {file && !isPicture && (
        <Field label="Page of the file">
          <NumberInput
            label="Page of the file"
            value={sourcePage}
            least={1}
            most={MAX_PAGE}
            onChange={(page) => setSourcePage(Math.floor(page))}
          />
        </Field>
      )}
      <Segments
        label="Position"
        value={position}
        onChange={setPosition}
        choices={[
          { value: "centre", label: "Page centre" },
          { value: "origin", label: "Page corner" },
        ]}
      />
      <Segments
        label="Size"
        value={size}
        onChange={setSize}
        choices={[
          { value: "fit", label: "Fit to page" },
          { value: "same", label: "Same size" },
        ]}
      />
    </DialogShell>
  );
}

function stemOf({ name }: File): string {
  // Just the last ending goes: "plan.v2.pdf" gives "plan.v2", and a name without a dot stays
  // whole.
  return name.replace(/\.[^.]*$/, "").slice(0, MAX_NAME);
}
