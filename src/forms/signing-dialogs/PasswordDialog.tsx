/*
 * Collects the password for a drawing and passes it to answerPassword, or null when the person
 * cancels or closes the dialog. The Open button and the Enter key share one function, which
 * ignores an empty field. After a wrong password the error shows only until typing begins.
 */
import { answerPassword, type PasswordRequest } from "@app/state/engine-access/passwordPrompt";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Field } from "@app/widgets/field/Field";
import { type KeyboardEvent, useState } from "react";

/** Asks for the password of a drawing that is being opened. */
export function PasswordDialog({ request }: { readonly request: PasswordRequest }) {
  const [typed, setTyped] = useState("");
  const { name, incorrect } = request;
  const cancel = () => answerPassword(null);
  const open = () => typed && answerPassword(typed);
  const openByEnter = (event: KeyboardEvent) => {
    // Enter also confirms a composed character in an input method, and that press must not submit
    // a half-typed password.
    if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
    event.preventDefault(); // the button that gets the focus back must not be pressed by the same key
    open();
  };
  const footer = (
    <>
      <Button onClick={cancel}>Cancel</Button>
      <Button kind="primary" disabled={!typed} onClick={open}>
        Open
      </Button>
    </>
  );
  return (
    <DialogShell title="Password" onClose={cancel} outlivesDrawing footer={footer}>
      <Field
        label={`${name || "This drawing"} needs a password`}
        error={incorrect && !typed ? "Wrong password. Try again." : null}
      >
        <input
          type="password"
          className="input"
          autoComplete="off"
          value={typed}
          onChange={({ target }) => setTyped(target.value)}
          onKeyDown={openByEnter}
        />
      </Field>
    </DialogShell>
  );
}
