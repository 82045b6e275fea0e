/*
 * Lets a signer answer a signing link, either with a signature that is typed, drawn or picked as a
 * picture, or with a reason for declining. `SignPanel` owns what must outlast a switch of view:
 * the draft, the reason, the busy flag and the error of sending. The views below it get values and
 * report changes upwards, so they can be unmounted without losing an answer. Both answers go
 * through `send`, which calls `onEnd` on success and shows a notice on failure.
 */
import { loadSignatureFace, SIGNATURE_FACES } from "@app/forms/picture-signatures/drawnSignatures";
import { InkPad, type Strokes } from "@app/forms/picture-signatures/InkPad";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { Tabs } from "@app/widgets/Tabs";
import { useEffect, useRef, useState } from "react";
import { declineLink, type SignatureKind, type SignerLink, signLink } from "../client/signerLink";
import { drawName, PAD, pictureOfStrokes, readSignaturePicture, SIGNATURE_INK } from "./signaturePictures";

interface SignPanelProps {
  readonly link: SignerLink;
  /** Of the signer, as the sender wrote it. */
  readonly name: string;
  /** Signed or declined: what the page says from then on. */
  readonly onEnd: (text: string) => void;
}

const KINDS = [
  { id: "typed", label: "Type" },
  { id: "drawn", label: "Draw" },
  { id: "picture", label: "Picture" },
] as const satisfies readonly { readonly id: SignatureKind; readonly label: string }[];

const FACE = SIGNATURE_FACES[0].family;

/** What the person has made so far. All of it stays while they look at the other ways, or think of declining. */
interface SignatureDraft {
  readonly kind: SignatureKind;
  readonly typed: string;
  readonly strokes: Strokes;
  /**
   * A data address, or null while no picture has been accepted.
   */
  readonly picture: string | null;
}

/** Where the person signs, or says why not. */
export function SignPanel({ link, name, onEnd }: SignPanelProps) {
  // The name is cut here because `maxLength` on the input limits typing, not a value set from
  // code: a name of 90 characters starts as its first 80.
  const [draft, setDraft] = useState<SignatureDraft>({
    kind: "typed",
    typed: name.slice(0, 80),
    strokes: [],
    picture: null,
  });
  // Kept here and not in `Decline`, which is unmounted on Back, so a half-written reason is there
  // again on return.
  const [reason, setReason] = useState("");
  const [isDeclining, setIsDeclining] = useState(false);
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const turn = (declines: boolean) => {
    setError(null); // of the other way to answer
    setIsDeclining(declines);
  };
  // The request is already under way when it is passed in. Busy is cleared on failure only: after
  // success the buttons must not look ready again for an answer that was already given.
  const send = async (request: Promise<void>, done: string, otherwise: string) => {
    setIsBusy(true);
    setError(null);
    try {
      await request;
      onEnd(done);
    } catch (problem) {
      // An Error with an empty message gives "", and a thrown value that is no Error gives false.
      // Both fall through to `otherwise`, so the notice is not blank.
      setError((problem instanceof Error && problem.message) || otherwise);
      setIsBusy(false);
    }
  };
  return (
    <section className="sign-panel" aria-label={isDeclining ? "Decline" : "Sign"}>
      {isDeclining ? (
        <Decline
          reason={reason}
          isBusy={isBusy}
          onChange={setReason}
          onBack={() => turn(false)}
          onDecline={() =>
            void send(declineLink(link, reason.trim()), "Declined. The sender has been told.", "That could not be sent")
          }
        />
      ) : (
        <Sign
          draft={draft}
          isBusy={isBusy}
          onChange={(patch) => setDraft((before) => ({ ...before, ...patch }))}
          onDecline={() => turn(true)}
          onSign={(kind, image) =>
            void send(signLink(link, kind, image), "Signed. Thank you.", "The signature could not be sent")
          }
        />
      )}
      {error && <Notice tone="error" text={error} />}
    </section>
  );
}

interface SignProps {
  readonly draft: SignatureDraft;
  readonly isBusy: boolean;
  /**
   * Takes just the changed fields. `SignPanel` merges them into the latest draft with an updater
   * function, so two patches in a row don't undo each other.
   */
  readonly onChange: (patch: Partial<SignatureDraft>) => void;
  readonly onSign: (kind: SignatureKind, image: string) => void;
  readonly onDecline: () => void;
}

function Sign({ draft: { kind, typed, strokes, picture }, isBusy, onChange, onSign, onDecline }: SignProps) {
  // Held here although `TypedName` renders the canvas, because a typed signature is read from that
  // very canvas when Sign is clicked.
  const pad = useRef<HTMLCanvasElement>(null);
  // Only the way that is open counts: strokes in the draft don't enable Sign on the Type tab. A
  // name of spaces trims to "" and can't be signed with.
  const isSignable = { typed: typed.trim() !== "", drawn: strokes.length > 0, picture: picture !== null }[kind];
  // Functions, so that just the chosen one runs. Each `!` rests on a rule kept elsewhere: the
  // canvas is mounted while `kind` is "typed", and Sign stays disabled while `picture` is null.
  const imageOf = {
    typed: () => pad.current!.toDataURL("image/png"),
    drawn: () => pictureOfStrokes(strokes),
    picture: () => picture!,
  };
  return (
    <>
      <h2>Sign</h2>
      <Tabs label="How to sign" tabs={KINDS} chosen={kind} onChoose={(chosen) => onChange({ kind: chosen })} />
      {kind === "typed" && <TypedName name={typed} onChange={(name) => onChange({ typed: name })} pad={pad} />}
      {kind === "drawn" && (
        <InkPad
          label="Draw your signature"
          colour={SIGNATURE_INK}
          strokes={strokes}
          onChange={(drawn) => onChange({ strokes: drawn })}
          {...PAD}
        />
      )}
      {kind === "picture" && <Picture picture={picture} onChange={(picked) => onChange({ picture: picked })} />}
      <footer>
        <Button disabled={isBusy} onClick={onDecline}>
          Decline
        </Button>
        <Button
          kind="primary"
          icon="signature"
          disabled={!isSignable}
          busy={isBusy}
          onClick={() => onSign(kind, imageOf[kind]())}
        >
          Sign
        </Button>
      </footer>
    </>
  );
}

interface TypedNameProps {
  readonly name: string;
  readonly onChange: (name: string) => void;
  readonly pad: React.RefObject<HTMLCanvasElement | null>;
}

function TypedName({ name, onChange, pad }: TypedNameProps) {
  // Drawing doesn't read this value. Its change makes the effect below run once more, since a
  // canvas doesn't redraw its text by itself when a font arrives.
  const [hasFace, setHasFace] = useState(false);
  // The face may arrive after the person has gone to another tab, so the cleanup makes `show` do
  // nothing from then on. Coming back mounts the component anew and asks for the face again.
  useEffect(() => {
    let isShown = true;
    const show = () => isShown && setHasFace(true);
    loadSignatureFace(FACE).then(show, () => {}); // the browser's own script does as well
    return () => {
      isShown = false;
    };
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: drawn again once the face is there
  useEffect(() => drawName(pad.current!, name.trim(), FACE), [name, pad, hasFace]);
  return (
    <>
      <Field label="Your name">
        <input
          className="input"
          value={name}
          maxLength={80}
          autoComplete="name"
          onChange={({ target }) => onChange(target.value)}
        />
      </Field>
      <canvas ref={pad} className="pad-face" role="img" aria-label={`Your signature: ${name}`} />
    </>
  );
}

interface PictureProps {
  readonly picture: string | null;
  readonly onChange: (picture: string | null) => void;
}

function Picture({ picture, onChange }: PictureProps) {
  // Unlike the picture, this is local: the message is gone after a look at another tab.
  const [error, setError] = useState<string | null>(null);
  // A refused file also clears the picture that was there before: null goes into the draft, the
  // preview disappears and Sign is disabled until another file is accepted.
  const take = async (file: File) => {
    const read = await readSignaturePicture(file);
    onChange(read);
    setError(read ? null : "Pick a PNG or JPEG picture up to 1 MB");
  };
  return (
    <>
      {picture && <img className="pad-face" src={picture} alt="Your signature" />}
      <FileButton icon="addImage" label="Signature picture" accept=".png,.jpg,.jpeg" onPick={([file]) => take(file!)}>
        {picture ? "Other picture" : "Choose a picture"}
      </FileButton>
      {error && <Notice tone="error" text={error} />}
    </>
  );
}

interface DeclineProps {
  readonly reason: string;
  readonly isBusy: boolean;
  readonly onChange: (reason: string) => void;
  readonly onBack: () => void;
  readonly onDecline: () => void;
}

/**
 * Holds no state of its own. A reason of spaces alone keeps the button disabled, and `SignPanel`
 * trims the text before it is sent.
 */
function Decline({ reason, isBusy, onChange, onBack, onDecline }: DeclineProps) {
  return (
    <>
      <h2>Decline</h2>
      <Field label="Reason">
        <textarea
          className="input"
          rows={3}
          maxLength={500}
          value={reason}
          onChange={({ target }) => onChange(target.value)}
        />
      </Field>
      <footer>
        <Button disabled={isBusy} onClick={onBack}>
          Back
        </Button>
        <Button kind="danger" disabled={reason.trim() === ""} busy={isBusy} onClick={onDecline}>
          Decline
        </Button>
      </footer>
    </>
  );
}
