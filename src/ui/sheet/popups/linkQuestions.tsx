import { reportEngineFailure } from "@app/state/engine-access";
import { viewerStore } from "@app/state/viewer-store";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { Button } from "@app/widgets/button";
import { DialogShell } from "@app/widgets/dialog-shell";
import { followFileLink, pickLinkedFile } from "../features";
import { openWebLink } from "../links";

const closeWebLink = () => viewerStore.set({ linkConfirm: null });
const closeFileLink = () => viewerStore.set({ fileLink: null });

/** Asks before an address of the drawing is opened. */
export function LinkConfirm() {
  const asked = useViewerStore(({ linkConfirm }) => linkConfirm);
  if (!asked) return null;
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
  const goes = `The link goes to page ${page + 1}.`;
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
