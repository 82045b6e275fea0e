import { loadSignatureFace, SIGNATURE_FACES } from "@app/forms/picture-signatures/drawnSignatures";
import { InkPad, type Strokes } from "@app/forms/picture-signatures/InkPad";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { Tabs } from "@app/widgets/Tabs";
import { useEffect, useRef, useState } from "react";
import { declineLink, type SignatureKind, type SignerLink, signLink } from "../client/signerLink";
import { drawName, INK, PAD, pictureOfStrokes, readSignaturePicture } from "./signaturePictures";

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

/** Where the person signs, or says why not. */
export function SignPanel({ link, name, onEnd }: SignPanelProps) {
  const [isDeclining, setIsDeclining] = useState(false);
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const turn = (declines: boolean) => {
    setError(null); // of the other way to answer
    setIsDeclining(declines);
  };
  const send = async (request: Promise<void>, done: string, otherwise: string) => {
    setIsBusy(true);
    setError(null);
    try {
      await request;
      onEnd(done);
    } catch (problem) {
      setError((problem instanceof Error && problem.message) || otherwise);
      setIsBusy(false);
    }
  };
  return (
    <section className="sign-panel" aria-label={isDeclining ? "Decline" : "Sign"}>
      {isDeclining ? (
        <Decline
          isBusy={isBusy}
          onBack={() => turn(false)}
          onDecline={(reason) =>
            void send(declineLink(link, reason), "Declined. The sender has been told.", "That could not be sent")
          }
        />
      ) : (
        <Sign
          name={name}
          isBusy={isBusy}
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
  readonly name: string;
  readonly isBusy: boolean;
  readonly onSign: (kind: SignatureKind, image: string) => void;
  readonly onDecline: () => void;
}

function Sign({ name, isBusy, onSign, onDecline }: SignProps) {
  const [kind, setKind] = useState<SignatureKind>("typed");
  const [typed, setTyped] = useState(name.slice(0, 80));
  const [strokes, setStrokes] = useState<Strokes>([]);
  const [picture, setPicture] = useState<string | null>(null);
  const pad = useRef<HTMLCanvasElement>(null);
  const isSignable = { typed: typed.trim() !== "", drawn: strokes.length > 0, picture: picture !== null }[kind];
  const imageOf = {
    typed: () => pad.current!.toDataURL("image/png"),
    drawn: () => pictureOfStrokes(strokes),
    picture: () => picture!,
  };
  return (
    <>
      <h2>Sign</h2>
      <Tabs
        label="How to sign"
        tabs={KINDS}
        chosen={kind}
        onChoose={(chosen) => {
          setKind(chosen);
          if (chosen === "drawn") setStrokes([]);
        }}
      />
      {kind === "typed" && <TypedName name={typed} onChange={setTyped} pad={pad} />}
      {kind === "drawn" && (
        <InkPad label="Draw your signature" colour={INK} strokes={strokes} onChange={setStrokes} {...PAD} />
      )}
      {kind === "picture" && <Picture picture={picture} onChange={setPicture} />}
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
  const [hasFace, setHasFace] = useState(false);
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
  const [error, setError] = useState<string | null>(null);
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
  readonly isBusy: boolean;
  readonly onBack: () => void;
  readonly onDecline: (reason: string) => void;
}

function Decline({ isBusy, onBack, onDecline }: DeclineProps) {
  const [reason, setReason] = useState("");
  return (
    <>
      <h2>Decline</h2>
      <Field label="Reason">
        <textarea
          className="input"
          rows={3}
          maxLength={500}
          value={reason}
          onChange={({ target }) => setReason(target.value)}
        />
      </Field>
      <footer>
        <Button disabled={isBusy} onClick={onBack}>
          Back
        </Button>
        <Button kind="danger" disabled={reason.trim() === ""} busy={isBusy} onClick={() => onDecline(reason.trim())}>
          Decline
        </Button>
      </footer>
    </>
  );
}
