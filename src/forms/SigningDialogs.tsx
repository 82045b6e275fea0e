/*
 * Puts the dialogs for signing, protecting and digital IDs on the page. The signing dialog is
 * rendered throughout; protecting and unprotecting share one state, so at most one of them is
 * open.
 */
import { SignDigitallyDialog } from "./signing-dialogs/SignDigitallyDialog";
import "./document-security/documentSecurity.css";
import { setDigitalIdsOpen, useDigitalIdsOpen } from "@app/state/digital-ids/digitalIds";
import { DigitalIdsDialog } from "./document-security/DigitalIdsDialog";
import { ProtectDialog } from "./document-security/ProtectDialog";
import { RemoveProtectionDialog } from "./document-security/RemoveProtectionDialog";
import { openSecurityDialog, useSecurityDialog } from "./document-security/securityDialog";

/** Signing and protecting drawings, and the digital IDs for both. */
export function SigningDialogs() {
  return (
    <>
      <SignDigitallyDialog />
      <DocumentSecurityDialogs />
    </>
  );
}

/** Each shows while it is open. */
function DocumentSecurityDialogs() {
  const open = useSecurityDialog();
  // The IDs have a switch of their own, so they can open beside a protection dialog without
  // closing it.
  const hasIds = useDigitalIdsOpen();
  const close = () => openSecurityDialog(null);
  return (
    <>
      {open === "Protect" && <ProtectDialog onClose={close} />}
      {open === "Unprotect" && <RemoveProtectionDialog onClose={close} />}
      {hasIds && <DigitalIdsDialog onClose={() => setDigitalIdsOpen(false)} />}
    </>
  );
}
