/*
 * Shows the address a page wants to open and opens it only after a click.
 */
import { DialogButtons, DialogShell } from "@app/widgets/dialog-shell";
import { safeUri } from "@quorvel/editing/pages/navigation/pageActionRules";
import { closeOpenLink } from "./pageActionsState";

/** No page opens an address by itself. */
export function OpenLinkDialog({ link }: { readonly link: string }) {
  const open = () => {
    closeOpenLink();
    // An address that safeUri rejects isn't opened, though the dialog still closes. With
    // "noopener", the new tab gets no reference to this window.
    if (safeUri(link) !== null) window.open(link, "_blank", "noopener,noreferrer");
  };
  return (
    <DialogShell
      title="Open link"
      onClose={closeOpenLink}
      footer={
        <DialogButtons onCancel={closeOpenLink} icon="web" onClick={open}>
          Open
        </DialogButtons>
      }
    >
      <p className="quiet">This page asks to open:</p>
      <code className="link-address">{link}</code>
    </DialogShell>
  );
}
