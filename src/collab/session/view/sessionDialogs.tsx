/*
 * Ties the dialogs of a live session to the names they are opened by. Joining, inviting and
 * renaming wrap a shared text prompt, while the dialog for permissions keeps its own ticks until
 * they are saved. Renaming and permissions start from the snapshot in the live store. What is
 * entered to invite, rename or permit goes to the client that is current when the person confirms,
 * not to one remembered from the opening.
 */
import { closeHubDialog } from "@app/state/hubStore";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { CheckRow } from "@app/widgets/field/choices";
import { useState } from "react";
import { dialogOpener, type HubDialogViews } from "../../hub/shared/dialogViews";
import { HubDialog } from "../../hub/shared/HubDialog";
import { PromptDialog } from "../../hub/shared/prompts";
import { itemNameProblem } from "../../namesAndJoinCodes";
import { currentLiveClient, liveStore } from "../client/liveStore";
import { SESSION_PERMISSIONS } from "../protocol/readRecords";
import { joinByCode } from "./joinSession";
import { readInvited, StartSessionDialog } from "./StartSessionDialog";

/** The dialogs of live sessions. */
export const sessionDialogs = {
  "join-session": JoinDialog,
  "create-session": StartSessionDialog,
  "invite-session": InviteDialog,
  "rename-session": RenameDialog,
  "attendee-permissions": PermissionsDialog,
} satisfies HubDialogViews;

export const openSessionDialog = dialogOpener<typeof sessionDialogs>();

/**
 * For dialogs that need nothing from whoever opens them: they still take `arg`, as null, and
 * ignore it.
 */
interface NoArgument {
  readonly arg: null;
}

/** `arg` is the code that a link brought along. */
function JoinDialog({ arg }: { readonly arg: string | null }) {
  return (
    <PromptDialog
      title="Join a session"
      label="Session code or link"
      action="Join"
      placeholder="123-456-789"
      initial={arg ?? ""}
      hint="The others in the session will see your name and e-mail address."
      onDone={joinByCode}
    />
  );
}

/**
 * Without a current client nothing is sent, and `onDone` gives undefined.
 */
function InviteDialog(_: NoArgument) {
  return (
    <PromptDialog
      title="Invite people"
      label="E-mail addresses"
      action="Invite"
      hint="Invited people go straight in; anyone else with the code waits for you to let them in."
      onDone={(text) => currentLiveClient()?.invite(readInvited(text))}
    />
  );
}

function RenameDialog(_: NoArgument) {
  return (
    <PromptDialog
      title="Rename session"
      label="Session name"
      action="Rename"
      initial={liveStore.get()?.snapshot?.info.name}
      problemOf={(text) => itemNameProblem(text, 200)}
      onDone={(text) => currentLiveClient()?.rename(text)}
    />
  );
}

/** `arg` is the attendee's id. */
function PermissionsDialog({ arg }: { readonly arg: string }) {
  const attendee = liveStore.get()?.snapshot?.attendees.find(({ id }) => id === arg);
  // Copied once, at the first render: ticks stay here until Save, and a snapshot that arrives
  // meanwhile doesn't change them. An attendee who isn't found gives an empty set.
  const [held, setHeld] = useState(() => new Set(attendee?.permissions));
  // Has to stay below `useState`: React needs the same hooks at each render, also once the
  // attendee is gone.
  if (!attendee) return null;
  const save = () => {
    // Goes through the known permissions, not the set: they are sent in the order of that list,
    // and a held one that it lacks is dropped.
    const ticked = SESSION_PERMISSIONS.map(({ id }) => id).filter((id) => held.has(id));
    currentLiveClient()?.setPermissions(attendee.id, ticked);
    closeHubDialog();
  };
  const buttons = (
    <DialogButtons onCancel={closeHubDialog} onClick={save}>
      Save
    </DialogButtons>
  );
  return (
    <HubDialog title={`What ${attendee.name} can do`} footer={buttons}>
      <div>
        {SESSION_PERMISSIONS.map(({ id, label }) => (
          <CheckRow
            key={id}
            label={label}
            value={held.has(id)}
            onChange={(isOn) => setHeld(new Set(isOn ? [...held, id] : [...held].filter((other) => other !== id)))}
          />
        ))}
      </div>
    </HubDialog>
  );
}
