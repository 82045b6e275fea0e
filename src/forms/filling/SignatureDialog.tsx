/*
 * Shows a dialog while the fill store holds a request, and turns strokes, typed text or image
 * files into a signature and initials. The form of the open tab reports its pictures through
 * `onChange`, and `RequestDialog` keeps the latest pair for the button in the footer, which passes
 * it to `createFromDialog`. The saved list goes round this and hands over a stored entry at once.
 * Changing the tab unmounts its form and empties the pair, so the button can't use pictures from a
 * tab that is no longer shown.
 */
import "../picture-signatures/signatures.css";
import { keptFlag } from "@app/model/keptSetting";
import { colourName } from "@app/model/measuring/quantity-units/colourNames";
import { appStore } from "@app/state/app-store/appStore";
import { DEFAULT_AUTHOR } from "@app/state/authorName";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { Swatch } from "@app/widgets/colour-picker/Swatch";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { Tabs } from "@app/widgets/Tabs";
import type { SignaturePicture } from "@quorvel/forms/fields/signaturePicture";
import { useEffect, useRef, useState } from "react";
import {
  canSign,
  fittingFontSize,
  INK_COLOURS,
  initialsOf,
  inkPicture,
  isBlankSignature,
  loadSignatureFace,
  SIGNATURE_FACES,
  typedPicture,
  uploadedPicture,
} from "../picture-signatures/drawnSignatures";
import { InkPad, type Strokes } from "../picture-signatures/InkPad";
import { SignaturePreview } from "../picture-signatures/SignaturePreview";
import { removeSignature, useSavedSignatures } from "../picture-signatures/savedSignatures";
import { type SignatureRequest, useFill } from "./fillStore";
import { closeSignatureDialog, createFromDialog } from "./fillTools";

type Way = "saved" | "draw" | "type" | "upload";

interface Pictures {
  readonly signature: SignaturePicture | null;
  readonly initials: SignaturePicture | null;
}

const NOTHING: Pictures = { signature: null, initials: null };
/**
 * Counted in code points where the text is cut, so that a character made of two UTF-16 units isn't
 * split.
 */
const MAX_INITIALS = 6;
const showsNote = keptFlag("quorvel-markup.signatureNote", true);
const NOTE =
  "This places a picture of your signature. To make it a verifiable digital signature with a trusted time stamp, use Sign digitally.";

/** Makes a picture of the person's signature, while somebody asks for one. */
export function SignatureDialog() {
  const request = useFill(({ dialog }) => dialog);
  // A request with another purpose, role or field gets another key, so React mounts a new dialog
  // and nothing drawn for the earlier request is carried over.
  return request && <RequestDialog key={`${request.purpose} ${request.role} ${request.field}`} request={request} />;
}

function RequestDialog({ request: { role, purpose } }: { readonly request: SignatureRequest }) {
  const entries = useSavedSignatures();
  // The saved entries decide the first tab only once, when the dialog mounts. Saving or deleting
  // later doesn't reset `way`.
  const [way, setWay] = useState<Way>(entries.length > 0 ? "saved" : "draw");
  const [colour, setColour] = useState<string>(INK_COLOURS[0]);
  const [pictures, setPictures] = useState(NOTHING);
  const [isKept, setIsKept] = useState(true);
  // Deleting the last saved entry takes the "Saved" tab away while `way` still says "saved". The
  // shown tab is worked out on each render, so the drawing form appears without another state
  // change.
  const shown = way === "saved" && entries.length === 0 ? "draw" : way;
  const choose = (next: Way) => {
    // Emptying the pair here would leave the button without pictures although the pads are full,
    // as the form reports again only when something on it changes.
    if (next === shown) return; // what is on its pads is still there
    setWay(next);
    // The form that opens next reports its own pictures from an effect after it has mounted, which
    // comes after this reset.
    setPictures(NOTHING);
  };
  const secondLabel = role === "initials" ? "Initials" : "Initials (optional)";
  const { signature, initials } = pictures;
  // `setPictures` is passed on as it is because React keeps it the same across renders. The forms
  // list `onChange` among the dependencies of their effects, so a function made anew on each
  // render would run them again each time and could loop.
  const making = { colour, secondLabel, onChange: setPictures };
  const tabs = [
    ...(entries.length > 0 ? [{ id: "saved", label: "Saved" } as const] : []),
    { id: "draw", label: "Draw" } as const,
    { id: "type", label: "Type" } as const,
    { id: "upload", label: "Upload" } as const,
  ];
  // The saved list has no footer, since a click on an entry finishes the dialog's work. Uploads
  // get no ink colours because `UploadForm` doesn't use the colour.
  const foot = shown !== "saved" && (
    <>
      {shown !== "upload" && (
        <fieldset className="inks" aria-label="Ink colour">
          {INK_COLOURS.map((ink) => (
            <Swatch
              key={ink}
              colour={ink}
              label={colourName(ink)}
              pressed={ink === colour}
              onPick={() => setColour(ink)}
            />
          ))}
        </fieldset>
      )}
      <CheckRow label="Save for next time" value={isKept} onChange={setIsKept} />
      <span className="fill" />
      <Button
        kind="primary"
        disabled={!canSign(role, signature, initials)}
        onClick={() => signature && createFromDialog(signature, isBlankSignature(initials) ? null : initials, isKept)}
      >
        {purpose === "save" ? "Save" : "Sign"}
      </Button>
    </>
  );
  return (
    <DialogShell title={role === "initials" ? "Initials" : "Signature"} onClose={closeSignatureDialog} footer={foot}>
      <div className="signature-dialog">
        <Tabs label="Ways to sign" tabs={tabs} chosen={shown} onChoose={choose} />
        {shown === "saved" && <SavedList role={role} />}
        {shown === "draw" && <DrawForm {...making} />}
        {shown === "type" && <TypeForm {...making} />}
        {shown === "upload" && <UploadForm {...making} />}
        {showsNote.get() && <Notice tone="info" text={NOTE} />}
      </div>
    </DialogShell>
  );
}

/**
 * An entry without initials can't be chosen when initials are asked for. The last argument of
 * `createFromDialog` is false here, as the entry is among the saved ones already. Entries are
 * labelled from 1 but removed by their index from 0.
 */
function SavedList({ role }: Pick<SignatureRequest, "role">) {
  const entries = useSavedSignatures();
  return (
    <ul className="saved" aria-label="Saved signatures">
      {entries.map(({ id, signature, initials }, index) => (
        <li key={id}>
          <button
            type="button"
            aria-label={`Signature ${index + 1}`}
            disabled={role === "initials" && !initials}
            onClick={() => createFromDialog(signature, initials, false)}
          >
            <SignaturePreview picture={signature} width={200} height={56} />
            {initials && <SignaturePreview picture={initials} width={70} height={56} />}
          </button>
          <BarButton icon="trash" label="Delete" small onClick={() => removeSignature(index)} />
        </li>
      ))}
    </ul>
  );
}

interface MakingProps {
  readonly colour: string;
  readonly secondLabel: string;
  readonly onChange: (pictures: Pictures) => void;
}

function DrawForm({ colour, secondLabel, onChange }: MakingProps) {
  const [strokes, setStrokes] = useState<{ readonly signature: Strokes; readonly initials: Strokes }>({
    signature: [],
    initials: [],
  });
  // The strokes are kept apart from the pictures made of them, so another ink colour makes both
  // pictures anew without losing what was drawn.
  useEffect(() => {
    onChange({ signature: inkPicture(strokes.signature, colour), initials: inkPicture(strokes.initials, colour) });
  }, [strokes, colour, onChange]);
  const pad = (part: keyof typeof strokes) => ({
    colour,
    strokes: strokes[part],
    // Updating from the state before keeps the strokes of the other pad.
    onChange: (drawn: Strokes) => setStrokes((before) => ({ ...before, [part]: drawn })),
  });
  return (
    <div className="pads">
      <InkPad label="Signature" width={320} height={130} {...pad("signature")} />
      <InkPad label={secondLabel} width={130} height={130} {...pad("initials")} />
    </div>
  );
}

function TypeForm({ colour, secondLabel, onChange }: MakingProps) {
  // The author's name fills the form at the start, unless it is still the default one. The
  // function runs only on mounting, so a later change of author doesn't replace what was typed.
  const [{ name, initials }, setTexts] = useState(() => {
    const { author } = appStore.get();
    const known = author === DEFAULT_AUTHOR ? "" : author;
    return { name: known, initials: initialsOf(known) };
  });
  const [family, setFamily] = useState<string>(SIGNATURE_FACES[0].family);
  const [error, setError] = useState<string | null>(null);
  // Pictures of typed text arrive later, and an older one may arrive last. The cleanup marks the
  // older run as outdated, so after "An" and then "Ann" a late picture of "An" is dropped.
  useEffect(() => {
    let isCurrent = true;
    // Both pictures are reported together or not at all: if either fails, the error is shown
    // instead.
    Promise.all([name, initials].map((text) => typedPicture(text, family, colour))).then(
      ([signature, short]) => isCurrent && onChange({ signature: signature ?? null, initials: short ?? null }),
      () => isCurrent && setError("The handwriting could not be loaded. Draw your signature instead."),
    );
    return () => {
      isCurrent = false;
    };
  }, [name, initials, family, colour, onChange]);
  // All the faces are loaded, not just the chosen one, because each button shows the name in its
  // own handwriting. A failure is ignored here, since the effect above reports one for the chosen
  // face.
  useEffect(() => {
    for (const face of SIGNATURE_FACES) loadSignatureFace(face.family).catch(() => {}); // shown in another font then
  }, []);
  return (
    <div className="typed">
      {error && <Notice tone="error" text={error} />}
      <Field label="Name">
        <input
          className="input"
          value={name}
          placeholder="Your name"
          onChange={({ target }) => {
            // Only blanks at the start are removed. Trimming the end as well would take away the
            // space typed between two names before the second one is begun.
            const typed = target.value.trimStart();
            // Each change of the name works out the initials again and replaces those typed by
            // hand, so own initials last only if they are typed after the name.
            setTexts({ name: typed, initials: initialsOf(typed) });
          }}
        />
      </Field>
      <Field label={secondLabel}>
        <input
          className="input"
          value={initials}
          placeholder="Initials"
          onChange={({ target }) =>
            setTexts({ name, initials: [...target.value.trimStart()].slice(0, MAX_INITIALS).join("") })
          }
        />
      </Field>
      <div className="faces" role="radiogroup" aria-label="Handwriting">
        {SIGNATURE_FACES.map((face) => (
          // biome-ignore lint/a11y/useSemanticElements: a radio button can't show its text in the handwriting
          <button
            key={face.family}
            type="button"
            role="radio"
            aria-checked={face.family === family}
            title={face.label}
            style={{ fontFamily: face.family, fontSize: previewSize(name || "Signature", face.family), color: colour }}
            onClick={() => setFamily(face.family)}
          >
            {name || "Signature"}
          </button>
        ))}
      </div>
    </div>
  );
}

/**
 * Measures on a canvas that is not part of the page. The font has to be set before each
 * measurement, because the width depends on the size being tried.
 */
function previewSize(text: string, family: string): number {
  const context = document.createElement("canvas").getContext("2d")!;
  return fittingFontSize(48, 300, (size) => {
    context.font = `${size}px "${family}"`;
    return context.measureText(text).width;
  });
}

function UploadForm({ secondLabel, onChange }: MakingProps) {
  const [pictures, setPictures] = useState(NOTHING);
  // This also runs on mounting and then reports an empty pair. The files chosen here live in this
  // form, so they are gone after a change of tab.
  useEffect(() => onChange(pictures), [pictures, onChange]);
  const part = (name: keyof Pictures) => ({
    picture: pictures[name],
    // Files are read asynchronously, so two zones may finish in either order. Updating from the
    // state before keeps the picture of the other zone.
    onPick: (picture: SignaturePicture | null) => setPictures((before) => ({ ...before, [name]: picture })),
  });
  return (
    <div className="pads">
      <UploadZone label="Signature" {...part("signature")} />
      <UploadZone label={secondLabel} {...part("initials")} />
    </div>
  );
}

interface UploadZoneProps {
  readonly label: string;
  readonly picture: SignaturePicture | null;
  readonly onPick: (picture: SignaturePicture | null) => void;
}

function UploadZone({ label, picture, onPick }: UploadZoneProps) {
  const input = useRef<HTMLInputElement>(null);
  const [error, setError] = useState<string | null>(null);
  // A new try clears the earlier message. A file that can't be used leaves the picture chosen
  // before in its place and shows the message beneath it. Without a file, as when text is dropped,
  // nothing else happens.
  const take = (file: File | undefined) => {
    setError(null);
    if (file) uploadedPicture(file).then(onPick, ({ message }: Error) => setError(message));
  };
  return (
    <section
      className="pad"
      aria-label={label}
      onDragOver={(event) => event.preventDefault()}
      onDrop={(event) => {
        // Both this and the same call while dragging are needed: without that one the browser
        // sends no drop here, and without this one it may open the file itself.
        event.preventDefault();
        // Keeps the drop from reaching handlers further up, which would get the same file.
        event.stopPropagation();
        take(event.dataTransfer.files[0]);
      }}
    >
      <span className="caption">{label}</span>
      {picture ? (
        <SignaturePreview picture={picture} width={180} height={100} />
      ) : (
        <Button onClick={() => input.current?.click()}>Choose image</Button>
      )}
      {error && <Notice tone="error" text={error} />}
      <Button kind="link" disabled={!picture} onClick={() => onPick(null)}>
        Clear
      </Button>
      <input
        ref={input}
        type="file"
        hidden
        accept=".png,.jpg,.jpeg,image/png,image/jpeg"
        onChange={({ target }) => {
          take(target.files?.[0]);
          // The input fires no change event when the same file is chosen twice, unless its value
          // is emptied between. This has to come after the file is taken, because it empties
          // `files` too.
          target.value = "";
        }}
      />
    </section>
  );
}
