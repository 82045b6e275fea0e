import { openDocumentIsSigned } from "@app/commands/pages/command-frame/changeDrawing";
import { CheckRow } from "@app/widgets/field/choices";
import { useEffect, useState } from "react";

export interface SignedChangeGuard {
  readonly signed: boolean;
  readonly allow: boolean;
  readonly setAllow: (allow: boolean) => void;
  /** Signed, and the person hasn't said that it may be changed all the same. */
  readonly blocked: boolean;
}

/** Looks once, when its dialog opens, whether the drawing in front is signed. */
export function useSignedChangeGuard(): SignedChangeGuard {
  const [signed, setSigned] = useState(false);
  const [allow, setAllow] = useState(false);
  useEffect(() => {
    let isThere = true;
    void openDocumentIsSigned().then((isSigned) => {
      if (isThere) setSigned(isSigned);
    });
    return () => {
      isThere = false;
    };
  }, []);
  return { signed, allow, setAllow, blocked: signed && !allow };
}

interface SignedCheckProps {
  readonly guard: SignedChangeGuard;
  readonly label?: string;
}

/** Shows for signed drawings alone. */
export function SignedCheck({
  guard,
  label = "This drawing is signed. Change it anyway (the signature becomes invalid)",
}: SignedCheckProps) {
  return guard.signed ? <CheckRow label={label} value={guard.allow} onChange={guard.setAllow} /> : null;
}
