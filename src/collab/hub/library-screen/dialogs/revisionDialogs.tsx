/*
 * Holds the dialogs for the revisions of a project file: one checks the file in, the other lists
 * its history and opens old revisions. Checking in passes the comment and an optional new PDF to
 * `checkIn`, which writes the contents and updates the project. The history is read from the
 * project in the hub store, while the contents of a revision are fetched by its `blobKey` only
 * when it is opened. Both dialogs run their work through `useDialogWork`, whose busy state locks
 * the controls and whose error is shown.
 */
import { readItemBlob } from "@app/collab/library/store/itemFiles";
import type { LibraryItem } from "@app/collab/library/store/libraryItems";
import { openBytes } from "@app/drawings/opening/openBytes";
import type { Project, Revision } from "@app/model/hub/project";
import { shortenName } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { closeHubDialog, navigateHub, useHubStore } from "@app/state/hubStore";
import { Button } from "@app/widgets/button/Button";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { Field } from "@app/widgets/field/Field";
import { Empty, Notice } from "@app/widgets/notices";
import { ListTable, type TableColumn } from "@app/widgets/table/ListTable";
import { useState } from "react";
import { revisionHistory } from "../../../projects/projectModel";
import { whenText } from "../../../whenText";
import { HubDialog } from "../../shared/HubDialog";
import { useDialogWork } from "../../shared/prompts";
import { checkIn } from "../checkIn";

/**
 * What both dialogs get. The project goes by its id, so that its newest state can be looked up
 * rather than the one from when the menu was drawn.
 */
export interface ProjectFile {
  readonly projectId: string;
  readonly item: LibraryItem;
}

export function CheckInDialog({ arg }: { readonly arg: ProjectFile }) {
  const { projectId, item } = arg;
  // Null means that no other file was picked: the current file is then checked in with its
  // markups.
  const [version, setVersion] = useState<File | null>(null);
  const [comment, setComment] = useState("");
  const { error, isBusy, run } = useDialogWork();
  const send = async () => {
    // The number is given back only after the project was updated, so the toast can't name a
    // revision that failed to be recorded.
    const number = await checkIn(projectId, item, comment, version);
    showToast(`Checked in as revision ${number}.`);
  };
  const buttons = (
    <DialogButtons onCancel={closeHubDialog} busy={isBusy} onClick={() => void run(send)}>
      Check in
    </DialogButtons>
  );
  return (
    <HubDialog title={`Check in ${shortenName(item.name)}`} holdsBackdrop={isBusy} footer={buttons}>
      <Field label="New version (PDF)" hint="Leave empty to check in the current file with its markups.">
        <input
          type="file"
          accept="application/pdf,.pdf"
          disabled={isBusy}
          onClick={({ currentTarget }) => {
            currentTarget.value = ""; // so that the same file can be picked again, saved anew
            // Setting the value by code fires no change event, so the state has to be cleared by
            // hand. If the person then cancels the file picker, the input is empty and no version
            // is sent, and the two agree.
            setVersion(null);
          }}
          onChange={({ target }) => setVersion(target.files?.[0] ?? null)}
        />
      </Field>
      <Field label="What changed">
        <textarea
          className="input lines"
          rows={3}
          value={comment}
          disabled={isBusy}
          onChange={({ target }) => setComment(target.value)}
        />
      </Field>
      {error && <Notice tone="error" text={error} />}
    </HubDialog>
  );
}

const REVISION_COLUMNS: readonly TableColumn[] = [
  { text: "Revision" },
  { text: "By" },
  { text: "Date" },
  { text: "Comment" },
  { text: "Actions", isUnseen: true },
];

export function RevisionsDialog({ arg: { projectId, item } }: { readonly arg: ProjectFile }) {
  // Taken from the store by id, so the list is drawn again when the project changes while the
  // dialog is open. It is undefined if the project is no longer there.
  const project = useHubStore(({ projects }) => projects.find(({ id }) => id === projectId));
  const { error, isBusy, run } = useDialogWork();
  // A missing project and a file without history both give an empty list, which shows the hint
  // instead of the table. Rows therefore exist only when there is a project, which is why
  // `authorName` may be given `project!`.
  const revisions = project ? revisionHistory(project, item.id) : [];
  const buttons = (
    <>
      <span className="fill" />
      <Button onClick={closeHubDialog}>Close</Button>
    </>
  );
  return (
    <HubDialog title={`Revisions of ${shortenName(item.name)}`} wide footer={buttons}>
      {error && <Notice tone="error" text={error} />}
      {revisions.length === 0 ? (
        <Empty text="No revisions yet. Check the file out and back in to start its history." />
      ) : (
        <ListTable columns={REVISION_COLUMNS}>
          {revisions.map((revision) => (
            <tr key={revision.number}>
              <td>
                {revision.number} {revision.current && <span className="chip">Current</span>}
              </td>
              <td title={revision.author}>{authorName(project!, revision)}</td>
              <td>{whenText(revision.date)}</td>
              <td className="comment">{revision.comment}</td>
              <td>
                <Button
                  kind="link"
                  disabled={isBusy}
                  label={`Open revision ${revision.number}`}
                  onClick={() => void run(() => openRevision(item, revision))}
                >
                  Open
                </Button>
              </td>
            </tr>
          ))}
        </ListTable>
      )}
    </HubDialog>
  );
}

/**
 * Falls back to the email when the author is no longer a member, and with `||` also when the
 * member's name is empty.
 */
function authorName({ members }: Project, { author }: Revision): string {
  return members.find(({ email }) => email === author)?.name || author;
}

async function openRevision({ name }: LibraryItem, { number, blobKey }: Revision): Promise<void> {
  // Read before leaving the hub screen: if the contents are missing, the error is thrown while the
  // dialog is still there to show it.
  const bytes = await readItemBlob(blobKey);
  if (!bytes) throw new Error("That revision's file is missing.");
  // The viewer is brought up before the bytes are opened in it.
  navigateHub({ view: "viewer" });
  // The ending is cut in either case and put back after the number: revision 3 of "Plan.PDF" opens
  // as "Plan (revision 3).pdf". A name without the ending just gets it added.
  await openBytes(bytes, `${name.replace(/\.pdf$/i, "")} (revision ${number}).pdf`);
}
