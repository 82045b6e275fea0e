/*
 * Holds the dialogs that deal with linked cloud accounts: one copies a library item into a folder
 * of an account, the other voids a signature request. In the copy dialog the chosen account
 * decides the connector, the connector decides which folders are listed and whether the open one
 * takes files, and only then can the copy start. The folder is the last step of `path`, which is
 * shared with the folder list.
 */
import type { CloudConnector } from "@app/collab/cloud/connectors/cloudConnector";
import { connectorOf } from "@app/collab/cloud/connectors/connectAccount";
import { exportToAccount } from "@app/collab/library/store/itemFiles";
import type { LibraryItem } from "@app/collab/library/store/libraryItems";
import type { CloudAccount } from "@app/model/hub/accounts";
import { shortenName } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { closeHubDialog, useHubStore } from "@app/state/hubStore";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { useCallback, useEffect, useState } from "react";
import { type SentEnvelope, voidEnvelope } from "../../../cloud/eSignature";
import { FolderList } from "../../shared/FolderList";
import { HubDialog } from "../../shared/HubDialog";
import { PromptDialog, useDialogWork } from "../../shared/prompts";

/** Those that take files. */
export function storageAccounts(accounts: readonly CloudAccount[]): readonly CloudAccount[] {
  // The menu of an item uses this as well, to leave out the copy action when no such account is
  // linked.
  return accounts.filter(({ service }) => service !== "docusign" && service !== "autodesk");
}

export function CopyToAccountDialog({ arg: item }: { readonly arg: LibraryItem }) {
  const accounts = storageAccounts(useHubStore((hub) => hub.accounts));
  // An empty id stands for no account at all; the copy button then stays disabled, as no connector
  // is found to allow writing.
  const [chosen, setChosen] = useState(accounts[0]?.id ?? "");
  const [connector, setConnector] = useState<CloudConnector | null>(null);
  const [path, setPath] = useState<readonly { readonly id: string; readonly name: string }[]>([]);
  const { error, isBusy, run } = useDialogWork();
  useEffect(() => {
    // Guards against a slow answer: if another account is chosen before the first connector
    // arrives, the cleanup has set this to false and the late connector is dropped instead of
    // replacing the right one.
    let isCurrent = true;
    setConnector(null);
    // The list of folders tells why it can't be reached.
    connectorOf(chosen).then(
      (found) => isCurrent && setConnector(found),
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [chosen]);
  // Changes only with the account, so the folder list gets a steady function between renders.
  // Files are filtered out, as only a folder can be a destination.
  const list = useCallback(
    async (folder: string | null) =>
      (await (await connectorOf(chosen)).list(folder)).filter(({ kind }) => kind === "folder"),
    [chosen],
  );
  // An empty path is the top of the account, given as null.
  const folder = path.at(-1)?.id ?? null;
  // False while the connector is still being fetched, which keeps the button disabled until it is
  // known that the folder takes files.
  const canWrite = connector?.canWriteAt(folder) ?? false;
  const copy = async () => {
    // The toast shows the name that the export gives back rather than the name of the item.
    const name = await exportToAccount(item, chosen, folder);
    showToast(`Copied as ${name}.`);
  };
  const buttons = (
    <DialogButtons
      onCancel={closeHubDialog}
      busy={isBusy}
      disabled={!canWrite}
      help={canWrite ? undefined : "Choose a folder that can take files"}
      onClick={() => void run(copy)}
    >
      Copy here
    </DialogButtons>
  );
  return (
    <HubDialog title={`Copy ${shortenName(item.name)} to`} footer={buttons}>
      <Field label="Account">
        <Choice
          label="Account"
          value={chosen}
          choices={accounts.map(({ id, label }) => ({ value: id, label }))}
          onChange={(id) => {
            // The path has to be emptied with the change, since its folder ids belong to the
            // account chosen before.
            setChosen(id);
            setPath([]);
          }}
        />
      </Field>
      <FolderList label="Destination folder" path={path} onPath={setPath} list={list} />
      {error && <Notice tone="error" text={error} />}
    </HubDialog>
  );
}

export function VoidEnvelopeDialog({ arg: envelope }: { readonly arg: SentEnvelope }) {
  const send = async (reason: string) => {
    // A failure here rejects `send` before the toast, so success is told only once the request is
    // voided.
    await voidEnvelope(envelope, reason);
    showToast("Signature request voided.");
  };
  return (
    <PromptDialog title="Void signature request" label="Reason (signers will see it)" action="Void" onDone={send} />
  );
}
