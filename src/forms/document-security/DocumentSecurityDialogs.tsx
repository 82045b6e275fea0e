/*
 * Mounts the document security dialogs from two separate pieces of shared state. Protect and
 * Unprotect share one value, so they cannot show together, while the digital IDs have their own
 * flag and can be open beside either. Closing a dialog unmounts it, which drops what was typed in
 * it.
 */
import "./documentSecurity.css";
import { setDigitalIdsOpen, useDigitalIdsOpen } from "@app/state/digital-ids";
import { DigitalIdsDialog } from "./DigitalIdsDialog";
import { ProtectDialog } from "./ProtectDialog";
import { RemoveProtectionDialog } from "./RemoveProtectionDialog";
import { openSecurityDialog, useSecurityDialog } from "./securityDialog";

/** Each shows while it is open. */
export function DocumentSecurityDialogs() {
  const open = useSecurityDialog();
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
