/*
 * Asks the session server for a sender key for a chosen person and then shows that key. The dialog
 * has two faces: a form while key is null, and NewSenderKey once a key has arrived. The key is
 * held in the dialog's state, so closing the dialog drops it from there.
 */
import { copyText } from "@app/state/copyText";
import { closeHubDialog, hubStore } from "@app/state/hubStore";
import { Button } from "@app/widgets/button/Button";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { messageOf } from "@quorvel/core/messageOf";
import { useState } from "react";
import { HubDialog } from "../../hub/shared/HubDialog";
import { fetchSenderKey } from "../../signing-requests/client/signingRequests";

interface KeyReceivers {
  /** The id of the live session. */
  readonly session: string;
  readonly emails: readonly string[];
}

/** Lets the owner of a live session give one of its people a new key for their signature requests. */
export function SenderKeyDialog({ arg: { session, emails } }: { readonly arg: KeyReceivers }) {
  // Starts with the first address. An empty list gives "", which keeps the "Give key" button
  // disabled.
  const [email, setEmail] = useState(emails[0] ?? "");
  const [key, setKey] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [isBusy, setIsBusy] = useState(false);
  const give = async () => {
    // Server and address are read at the click, so the request uses the settings of that moment.
    const { settings, profile } = hubStore.get();
    setError(null);
    setIsBusy(true);
    try {
      // Two addresses take part: the one in the first argument is that of the person asking, the
      // last one is that of the receiver.
      setKey(await fetchSenderKey({ server: settings.sessionServer, email: profile.email }, session, email));
    } catch (failure) {
      setError(messageOf(failure));
    } finally {
      // Also runs after a failure, so that the form can be used again.
      setIsBusy(false);
    }
  };
  // Nothing sets the key back to null, so there is no way from here to the form. The chosen
  // address can no longer change either, and the note names the right receiver.
  if (key !== null) return <NewSenderKey senderKey={key} email={email} />;
  const buttons = (
    <DialogButtons onCancel={closeHubDialog} busy={isBusy} disabled={!email} onClick={() => void give()}>
      Give key
    </DialogButtons>
  );
  return (
    <HubDialog title="Give a sender key" holdsBackdrop={isBusy} footer={buttons}>
      <Field label="For" hint={WHAT_FOR}>
        <Choice
          label="For"
          value={email}
          choices={emails.map((one) => ({ value: one, label: one }))}
          disabled={isBusy}
          onChange={setEmail}
        />
      </Field>
      {error && <Notice tone="error" text={error} />}
    </HubDialog>
  );
}

/**
 * Standing below the component is fine: it is read during rendering, when the module has already
 * been evaluated.
 */
const WHAT_FOR =
  "For someone who sent signature requests from another browser. Their old key stops working. On an open server this lets you take over that e-mail's requests, so use sign-in mode for real work.";

/**
 * Holds the backdrop throughout, whereas the form does so just while a request runs. The field
 * selects its whole text on focus, which helps when copying by button is refused.
 */
function NewSenderKey({ senderKey, email }: { readonly senderKey: string; readonly email: string }) {
  const copy = () => copyText(senderKey, "Key copied.", "Copying was refused. Select the key and copy it.");
  const buttons = (
    <>
      <span className="fill" />
      <Button onClick={() => void copy()}>Copy</Button>
      <Button kind="primary" onClick={closeHubDialog}>
        Done
      </Button>
    </>
  );
  const note = `Shown once. Pass it to ${email} yourself, by phone or chat, not by e-mail. They paste it under Request signatures.`;
  return (
    <HubDialog title="Give a sender key" holdsBackdrop footer={buttons}>
      <Field label="Sender key" hint={note}>
        <input className="input" readOnly value={senderKey} onFocus={({ target }) => target.select()} />
      </Field>
    </HubDialog>
  );
}
