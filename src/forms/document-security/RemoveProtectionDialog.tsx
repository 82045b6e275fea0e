/*
 * Saves an unprotected copy, asking for the permissions password if the drawing was opened without
 * owner access. The protection is read once when the dialog mounts and decides which text or field
 * is shown. The footer button and submitting the form both lead to the same remove function, which
 * checks for itself whether it may run.
 */
import { openProtection, saveUnprotectedCopy } from "@app/commands/document-tools/protectedCopies";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Form } from "@app/widgets/field/Form";
import { Notice } from "@app/widgets/notices";
import { useState } from "react";
import { PasswordInput } from "../signing-dialogs/PasswordInput";
import { MAX_PASSWORD } from "./PasswordField";
import type { DialogMessage } from "./ProtectDialog";

/** Saves a copy of the drawing that everybody can open. */
export function RemoveProtectionDialog({ onClose }: { readonly onClose: () => void }) {
  const [open] = useState(openProtection);
  const [password, setPassword] = useState("");
  const [isSaving, setIsSaving] = useState(false);
  const [message, setMessage] = useState<DialogMessage | null>(null);
  // Owner access is enough by itself; otherwise some password has to be typed. For a drawing that
  // has no protection this stays false.
  const canRemove = open.protected && !isSaving && (open.owner || password !== "");
  const remove = async () => {
    // The form can be submitted without the button, so its disabled state is not enough to stop a
    // second run or an empty password.
    if (!canRemove) return;
    setIsSaving(true);
    // With owner access no field is shown, so the password passed here is empty.
    const failure = await saveUnprotectedCopy(password);
    setIsSaving(false);
    // Forgotten after success and failure alike, so without owner access a further try needs it
    // typed again.
    setPassword("");
    // Null means that the copy was saved. A sentence means that it failed, and the cancelling
    // button then keeps its label, as that changes to Close on success alone.
    setMessage({ text: failure ?? "Saved a copy without protection.", isFailure: failure !== null });
  };
  const foot = (
    <>
      <span className="fill" />
      <Button onClick={onClose}>{message?.isFailure === false ? "Close" : "Cancel"}</Button>
      <Button kind="primary" disabled={!canRemove} busy={isSaving} onClick={() => void remove()}>
        Remove
      </Button>
    </>
  );
  return (
    <DialogShell title="Remove protection" onClose={onClose} footer={foot}>
      <Form className="document-security" onSubmit={() => void remove()}>
        {!open.protected && <p>This drawing has no password protection.</p>}
        {open.protected && open.owner && <p>Saves a copy with no passwords.</p>}
        {open.protected && !open.owner && (
          <PasswordInput
            label="Permissions password"
            value={password}
            maxLength={MAX_PASSWORD}
            onChange={setPassword}
          />
        )}
        {message && <Notice tone={message.isFailure ? "error" : "info"} text={message.text} />}
      </Form>
    </DialogShell>
  );
}
