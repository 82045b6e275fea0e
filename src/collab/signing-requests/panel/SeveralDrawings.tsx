/*
 * Manages the list of drawings that go out together, each as a request of its own with its own
 * place to sign. A row is either a picked PDF file or a copy of the open drawing, and the type of
 * its source tells the two apart throughout. Rows and places live in the shared request form. A
 * place can be typed in the row's editor, or drawn on the sheet by setting drawnFor, in which case
 * the field layer writes it into the form.
 */
import { notInCopyText } from "@app/drawings/exporting/pdfCopies";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { useState } from "react";
import { readTypedPlace, signaturePlaceText, type TypedPlace } from "../client/signaturePlaces";
import { changeFile, type FileRow, MAX_REQUESTS, newRowId, reasonOf, requestForm, useRequestForm } from "./requestForm";
import { addOpenDrawing, copyFirstPlace, countSheets } from "./sending";

/** The drawings that the same people are asked to sign. */
export function SeveralDrawings() {
  const files = useRequestForm((form) => form.files);
  const isBusy = useRequestForm((form) => form.progress !== null);
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const drawing = frontDrawing();
  // Only the open drawing is kept from being listed twice, by its drawing id. Picked files carry
  // no such id and are not compared.
  const isListed = files.some(({ source }) => !(source instanceof File) && source.drawingId === drawing?.id);
  const hasRoom = files.length < MAX_REQUESTS;
  return (
    <div className="drawings">
      <p className="quiet">
        The signers above sign each file in its own box: set below, or the last sheet's bottom right. A person with a
        file name signs that file only. One request for each file, up to {MAX_REQUESTS}.
      </p>
      {files.length > 0 && (
        <ul aria-label="Drawings to send">
          {files.map((file) => (
            <DrawingRow key={file.id} file={file} />
          ))}
        </ul>
      )}
      <div className="buttons">
        <Button
          disabled={!isReady || isListed || !hasRoom || isBusy}
          help="Add the open drawing, with its markups as they are now (hidden markups stay out)"
          onClick={() => void addOpenDrawing()}
        >
          Add the open drawing
        </Button>
        <FileButton
          icon="open"
          disabled={!hasRoom}
          label="Drawings to send"
          accept=".pdf,application/pdf"
          multiple
          onPick={addFiles}
        >
          Add PDF files
        </FileButton>
        <Button disabled={files.length < 2 || !files[0]?.place || isBusy} onClick={() => void copyFirstPlace()}>
          Same place on every file
        </Button>
      </div>
    </div>
  );
}

/**
 * Takes files in the order picked until the list is full. With room for 2 and 5 picked, the first
 * 2 are added and the error tells the limit. If all fit, an earlier error is cleared.
 */
function addFiles(picked: readonly File[]): void {
  const { files } = requestForm.get();
  // Relies on the list being no longer than MAX_REQUESTS: a negative end would make slice count
  // from the back and let files through.
  const added = picked.slice(0, MAX_REQUESTS - files.length);
  requestForm.set({
    files: [...files, ...added.map((source) => ({ id: newRowId(), name: source.name, source, place: null }))],
    error: added.length < picked.length ? `Up to ${MAX_REQUESTS} files at a time` : null,
  });
}

/**
 * The row is told apart by its id and not by its name, since two files may have the same name.
 */
function DrawingRow({ file }: { readonly file: FileRow }) {
  const { id, name, source, place } = file;
  const [isPlacing, setIsPlacing] = useState(false);
  const isOpenOne = !(source instanceof File);
  // A copy of the open drawing may lack some of its content, and this text tells what. A picked
  // file is sent from its own source, so it has nothing to tell.
  const lacks = isOpenOne ? notInCopyText(source.left, source.hiddenLayers) : "";
  return (
    <li>
      <p className="name">{isOpenOne ? `${name} (the open drawing)` : name}</p>
      <p className="quiet">{signaturePlaceText(place)}</p>
      {lacks && <p className="quiet">{lacks.replace(/\.$/, "")}</p>}
      <div className="row">
        <Button kind="link" label={`Place of ${name}`} onClick={() => setIsPlacing(!isPlacing)}>
          Place
        </Button>
        <Button
          kind="link"
          label={`Remove ${name}`}
          onClick={onFirstClick(() =>
            requestForm.set(({ files }) => ({ files: files.filter((one) => one.id !== id) })),
          )}
        >
          Remove
        </Button>
      </div>
      {isPlacing && <PlaceEditor key={signaturePlaceText(place)} file={file} />}
    </li>
  );
}

/**
 * The order here is the order of the inputs. The type check ties each side to a member of
 * TypedPlace, so a renamed member fails to compile instead of leaving an input without a value.
 */
const SIDES = [
  { side: "page", label: "Page" },
  { side: "left", label: "Left" },
  { side: "bottom", label: "Bottom" },
  { side: "right", label: "Right" },
  { side: "top", label: "Top" },
] as const satisfies readonly { readonly side: keyof TypedPlace; readonly label: string }[];

/**
 * The typed texts are taken from the place once, on mount. The row therefore keys this editor by
 * the text of the place: when a new place is drawn, copied or reset and that text changes, a fresh
 * editor starts with the new numbers.
 */
function PlaceEditor({ file }: { readonly file: FileRow }) {
  const { id, place, source } = file;
  // Pages are stored from 0 and typed from 1, so page 0 shows as "1". The other sides are shown as
  // stored. A side of 0 shows as "0", because ?? gives way only to null and undefined.
  const [typed, setTyped] = useState<TypedPlace>({
    page: place ? String(place.page + 1) : "",
    left: String(place?.rect.x1 ?? ""),
    bottom: String(place?.rect.y1 ?? ""),
    right: String(place?.rect.x2 ?? ""),
    top: String(place?.rect.y2 ?? ""),
  });
  const [error, setError] = useState<string | null>(null);
  const isDrawn = useRequestForm(({ drawnFor }) => drawnFor?.kind === "file" && drawnFor.id === id);
  // The value is not used. The call renders the editor again when the open document changes, so
  // that isInFront below is worked out anew.
  useAppStore(({ doc }) => doc);
  // Drawing is offered only while this very drawing is in front, since the box is dragged on the
  // open sheet.
  const isInFront = !(source instanceof File) && source.drawingId === frontDrawing()?.id;

  const set = async () => {
    try {
      // The number of sheets is needed to judge the typed page, and for that the file may have to
      // be read. A failure there ends in the catch below, while a bad entry comes back as a
      // reason; both show in the same notice.
      const read = readTypedPlace(typed, await countSheets(file));
      if (read.ok) changeFile(id, { place: read.place });
      else setError(read.reason);
    } catch (problem) {
      setError(reasonOf(problem));
    }
  };
  return (
    <div className="place">
      <div className="sides">
        {SIDES.map(({ side, label }) => (
          <Field key={side} label={label}>
            <input
              className="input small"
              inputMode="decimal"
              maxLength={9}
              value={typed[side]}
              onChange={({ target }) => setTyped({ ...typed, [side]: target.value })}
            />
          </Field>
        ))}
      </div>
      {error && <Notice tone="error" text={error} />}
      {isDrawn && <p role="status">Drag the box on the sheet. Esc to stop.</p>}
      <div className="buttons">
        <Button onClick={() => void set()}>Set place</Button>
        {isInFront && (
          <Button
            help="Draw the box on the open sheet"
            onClick={() => requestForm.set({ drawnFor: { kind: "file", id } })}
          >
            Draw
          </Button>
        )}
        {place && <Button onClick={() => changeFile(id, { place: null })}>Default</Button>}
      </div>
    </div>
  );
}
