import { DocumentSecurityDialogs } from "./document-security/DocumentSecurityDialogs";
import { SignDigitallyDialog } from "./signing-dialogs/SignDigitallyDialog";

/** Signing and protecting drawings, and the digital IDs for both. */
export function SigningDialogs() {
  return (
    <>
      <SignDigitallyDialog />
      <DocumentSecurityDialogs />
    </>
  );
}
