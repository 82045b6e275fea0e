/*
 * Holds two questions that stand between a click on a link and its following: one for web
 * addresses, one for other files. Each shows while its own entry in the viewer store is set, and
 * cancelling sets that entry to null.
 */
import { followFileLink, pickLinkedFile } from "@app/commands/drawing-set/fileLinks";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { openWebLink } from "../links/following";

const closeWebLink = () => viewerStore.set({ linkConfirm: null });
const closeFileLink = () => viewerStore.set({ fileLink: null });

/** Asks before an address of the drawing is opened. */
export function LinkConfirm() {
  const asked = useViewerStore(({ linkConfirm }) => linkConfirm);
  if (!asked) return null;
  // The question is closed first. `asked` still holds the address, as it was read for this render
  // and clearing the store doesn't change it.
  const open = () => {
    closeWebLink();
    openWebLink(asked.uri);
  };
  return (
    <DialogShell
      title="Open this link?"
      onClose={closeWebLink}
      footer={
        <>
          <Button onClick={closeWebLink}>Cancel</Button>
          <Button kind="primary" icon="web" onClick={open}>
            Open
          </Button>
        </>
      }
    >
      <code className="link-address">{asked.uri}</code>
    </DialogShell>
  );
}

/** Asks before a link leads to another file. When that isn't found, the person can show where it is. */
export function FileLinkConfirm() {
  const asked = useViewerStore(({ fileLink }) => fileLink);
  if (!asked) return null;
  const { file, page, missing } = asked;
  // Pages are counted from 0 in the store and from 1 for people, so 0 reads as "page 1".
  const goes = `The link goes to page ${page + 1}.`;
  // Nothing is closed here, and no file is passed on: `followFileLink` takes no arguments. A
  // rejected promise is reported rather than lost.
  const open = () => {
    followFileLink().catch((error) => reportEngineFailure("Opening the file", error));
  };
  return (
    <DialogShell
      title={missing ? "Choose the file" : "Open this file?"}
      onClose={closeFileLink}
      footer={
        <>
          <Button onClick={closeFileLink}>Cancel</Button>
          <Button kind="primary" icon="open" onClick={missing ? pickLinkedFile : open}>
            {missing ? "Choose file" : "Open"}
          </Button>
        </>
      }
    >
      <code className="link-address">{file}</code>
      <p>{missing ? `Open that file to follow it. ${goes}` : goes}</p>
    </DialogShell>
  );
}
