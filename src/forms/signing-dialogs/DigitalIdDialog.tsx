/*
 * Lets the person answer a certificate prompt with a stored digital ID or with a picked file, plus
 * a password where one is needed. The draft answer lives in local state, and a single call to
 * answerCertificatePrompt hands it over, or null on cancelling. It starts with the stored IDs if
 * there are any, and a link in the footer switches between the two sources.
 */
import { answerCertificatePrompt, type CertificatePrompt } from "@app/state/digital-ids/certificatePrompt";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Notice } from "@app/widgets/notices";
import { useState } from "react";
import { PasswordInput } from "./PasswordInput";
import { type PickedBytes, PickFileField } from "./PickFileField";

/**
 * The keys are the values that the prompt's problem can have; each picks the sentence shown when
 * the question is asked again.
 */
const PROBLEMS = {
  id: "Wrong password, or not a digital ID. Try again.",
  recipient: "This digital ID does not open this drawing.",
} as const;

/** Asks which digital ID opens a drawing that is encrypted for certificates. */
export function DigitalIdDialog({ prompt }: { readonly prompt: CertificatePrompt }) {
  const { name, stored, noneMatch, storedNeedsPassword, problem } = prompt;
  // The initial states are read from the prompt only on mounting. Another prompt therefore needs a
  // new key, or the former choice, password and error would remain.
  const [usesStored, setUsesStored] = useState(stored.length > 0);
  // Without stored IDs this is an empty text, which canOpen takes as nothing chosen.
  const [storedId, setStoredId] = useState(stored[0]?.id ?? "");
  const [file, setFile] = useState<PickedBytes | null>(null);
  const [password, setPassword] = useState("");
  const [error, setError] = useState<string | null>(problem && PROBLEMS[problem]);
  const needsPassword = !usesStored || storedNeedsPassword;
  // A picked file is enough even with an empty password, while a stored ID that needs a password
  // has to wait for one.
  const canOpen = usesStored ? storedId !== "" && (!storedNeedsPassword || password !== "") : file !== null;
  const cancel = () => answerCertificatePrompt(null);
  const open = () => {
    // The form can be submitted with Enter, which doesn't go through the button, so the condition
    // is checked here too.
    if (!canOpen) return;
    if (usesStored) answerCertificatePrompt({ storedId, password });
    else if (file) answerCertificatePrompt({ file: file.bytes, password });
  };
  const foot = (
    <>
      {stored.length > 0 && (
        <Button kind="link" onClick={() => setUsesStored(!usesStored)}>
          {usesStored ? "Use a file instead" : "Use a stored digital ID"}
        </Button>
      )}
      <span className="fill" />
      <Button onClick={cancel}>Cancel</Button>
      <Button kind="primary" disabled={!canOpen} onClick={open}>
        Open
      </Button>
    </>
  );
  return (
    <DialogShell title="Digital ID" onClose={cancel} outlivesDrawing footer={foot}>
      <Form className="signing-form" onSubmit={open}>
        <p>{`${name || "This drawing"} is encrypted for certificates. Choose your digital ID.`}</p>
        {usesStored ? (
          <Field label="Stored digital ID">
            <Choice
              label="Stored digital ID"
              value={storedId}
              choices={stored.map(({ id, subject }) => ({ value: id, label: subject }))}
              onChange={setStoredId}
            />
          </Field>
        ) : (
          <>
            {noneMatch && <p className="quiet">None of your stored digital IDs is a recipient of this drawing.</p>}
            <PickFileField
              label="Digital ID (.pfx or .p12)"
              prompt="Choose .pfx or .p12"
              types=".pfx,.p12,application/x-pkcs12"
              file={file}
              onPick={setFile}
              onFailure={setError}
            />
          </>
        )}
        {usesStored && stored.find(({ id }) => id === storedId)?.check && (
          <p className="quiet">
            This ID was stored before its certificate was kept. Its password is asked once to check it.
          </p>
        )}
        {needsPassword && <PasswordInput label="Its password" value={password} onChange={setPassword} />}
        {error && <Notice tone="error" text={error} />}
        <input type="submit" hidden />
      </Form>
    </DialogShell>
  );
}
