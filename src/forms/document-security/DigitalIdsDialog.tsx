/*
 * Lists the stored digital IDs and lets the person add, export or remove them. The rows come from
 * useDigitalIds, so the components here keep no list of their own and call the store's functions
 * to change it. The dialog owns one message: a failing row and the form for adding both report
 * into it, and the latest replaces the one before. What an export contains depends on
 * desktopIdStore: with it, just the certificate, and without it the stored file.
 */
import { downloadBlob } from "@app/drawings/exporting/downloads";
import { dayText } from "@app/model/wording";
import {
  addDigitalId,
  desktopIdCertificate,
  desktopIdStore,
  type ListedId,
  listDigitalIds,
  removeDigitalId,
  storedIdFile,
  useDigitalIds,
} from "@app/state/digital-ids/digitalIds";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Form } from "@app/widgets/field/Form";
import { Notice } from "@app/widgets/notices";
import { useEffect, useState } from "react";
import { PasswordInput } from "../signing-dialogs/PasswordInput";
import { type PickedBytes, PickFileField } from "../signing-dialogs/PickFileField";
import type { DialogMessage } from "./ProtectDialog";

/** The first four bytes of a fingerprint. */
const FINGERPRINT_START = 11;

/** The person's digital IDs: what they sign with, and what opens drawings that are encrypted for them. */
export function DigitalIdsDialog({ onClose }: { readonly onClose: () => void }) {
  // The rows follow this hook, not the result of listDigitalIds below. The notice about IDs that
  // are kept until closing needs saved to be exactly false, so an ID that leaves it undefined does
  // not bring it up.
  const ids = useDigitalIds();
  const [message, setMessage] = useState<DialogMessage | null>(null);
  const fail = (text: string) => setMessage({ text, isFailure: true });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list is read once, when the dialog opens
  useEffect(() => {
    // The resolved value is dropped on purpose, as the hook above supplies the rows. The catch
    // turns a store that cannot be read into a sentence, where the person would otherwise just see
    // an empty list.
    listDigitalIds().catch(() => fail("The digital ID store is not available in this browser."));
  }, []);
  return (
    <DialogShell
      title="Digital IDs"
      onClose={onClose}
      outlivesDrawing
      footer={
        <>
          <span className="fill" />
          <Button onClick={onClose}>Close</Button>
        </>
      }
    >
      <div className="document-security">
        {ids.length === 0 ? (
          <p className="quiet">No digital IDs.</p>
        ) : (
          <ul className="ids" aria-label="Digital IDs">
            {ids.map((id) => (
              <IdRow key={id.id} id={id} onFailure={fail} />
            ))}
          </ul>
        )}
        {ids.some(({ saved }) => saved === false) && <Notice tone="warn" text="Kept until Quorvel PDF closes." />}
        <AddId onMessage={setMessage} />
        {message && <Notice tone={message.isFailure ? "error" : "info"} text={message.text} />}
      </div>
    </DialogShell>
  );
}

interface IdRowProps {
  readonly id: ListedId;
  readonly onFailure: (sentence: string) => void;
}

function IdRow({ id: listed, onFailure }: IdRowProps) {
  const { id, subject, issuer, notBefore, notAfter, fingerprint } = listed;
  // Removal takes two steps: the first button sets this, which swaps Export and Remove for a
  // danger button and Keep. Each row has its own flag, so several rows can be asking at once.
  const [isAsking, setIsAsking] = useState(false);
  const remove = async () => {
    try {
      await removeDigitalId(id);
    } catch {
      // The error itself is dropped and the dialog shows this fixed sentence.
      onFailure("The digital ID could not be removed.");
    }
    // Runs after a failure too, so the row goes back to its usual buttons and another try has to
    // be confirmed again.
    setIsAsking(false);
  };
  // The catch sits here, so the click handler can discard the promise without leaving a rejection
  // unhandled.
  const exportId = () => exportDigitalId(listed).catch(() => onFailure("The digital ID could not be exported."));
  // This help text has to agree with the branches in exportDigitalId, which test the same
  // desktopIdStore.
  const exported = desktopIdStore() ? "Certificate (.cer)" : "Digital ID (.pfx)";
  return (
    <li title={`Issuer: ${issuer}\nSHA-256: ${fingerprint}`}>
      <span className="fill">
        <span className="cut">{subject}</span>
        <span className="quiet">
          {`${dayText(notBefore)} to ${dayText(notAfter)}, ${fingerprint.slice(0, FINGERPRINT_START)}`}
        </span>
      </span>
      {isAsking ? (
        <>
          <Button kind="danger" label={`Remove ${subject}`} onClick={onFirstClick(remove)}>
            Remove
          </Button>
          <Button onClick={onFirstClick(() => setIsAsking(false))}>Keep</Button>
        </>
      ) : (
        <>
          <Button help={exported} label={`Export ${subject}`} onClick={() => void exportId()}>
            Export
          </Button>
          <Button label={`Remove ${subject}...`} onClick={() => setIsAsking(true)}>
            Remove
          </Button>
        </>
      )}
    </li>
  );
}

/** The shell never gives a private key away; a browser gives the file back as it was added. */
async function exportDigitalId({ id, subject }: ListedId): Promise<void> {
  const isInShell = desktopIdStore();
  const bytes = await (isInShell ? desktopIdCertificate(id) : storedIdFile(id));
  // Finding no bytes is made an error, so that it reaches the row's catch and is reported like any
  // other failed export, and no empty file is saved.
  if (!bytes) throw new Error("The digital ID is gone.");
  // The type and the file ending below have to change together with the source of the bytes: a
  // bare certificate is .cer, a PKCS #12 file is .pfx.
  const type = isInShell ? "application/pkix-cert" : "application/x-pkcs12";
  downloadBlob(bytes, `${idFileName(subject)}${isInShell ? ".cer" : ".pfx"}`, type, null);
}

function AddId({ onMessage }: { readonly onMessage: (message: DialogMessage) => void }) {
  const [file, setFile] = useState<PickedBytes | null>(null);
  const [password, setPassword] = useState("");
  const [isAdding, setIsAdding] = useState(false);
  const add = async () => {
    // The form's onSubmit calls this without checking anything, so the guard stops a submission
    // with no file, or a second one while the first is still running.
    if (!file || isAdding) return;
    setIsAdding(true);
    try {
      const { subject } = await addDigitalId(file.bytes, password);
      // Cleared on success alone. After a wrong password the chosen file stays, and just the
      // password has to be typed again.
      setFile(null);
      onMessage({ text: `Added ${subject}.`, isFailure: false });
    } catch (error) {
      // The store's own message is shown if there is one. A thrown null, or an error with an empty
      // message, falls back to the general sentence because of the optional access and the ||.
      onMessage({ text: (error as Error | null)?.message || "The digital ID could not be added.", isFailure: true });
    }
    // The password is forgotten whether or not the ID was added, so it does not stay in the field.
    setPassword("");
    setIsAdding(false);
  };
  return (
    <Form className="add-id" onSubmit={() => void add()}>
      <PickFileField
        label="Add"
        prompt="Choose .pfx or .p12"
        types=".pfx,.p12"
        file={file}
        onPick={setFile}
        onFailure={(text) => onMessage({ text, isFailure: true })}
      />
      <PasswordInput label="Password" value={password} onChange={setPassword} />
      <Button submits disabled={!file} busy={isAdding}>
        Add
      </Button>
    </Form>
  );
}

/** A subject as the name of a file, on every system. */
export function idFileName(subject: string): string {
  // A run of forbidden characters becomes one space, but spaces already there are kept: "Ada:
  // Lane" gives "Ada  Lane" with two. A subject made up of such characters alone trims to nothing
  // and becomes "digital-id", so the name is never empty before its ending is added.
  return subject.replace(/[\\/:*?"<>|]+/g, " ").trim() || "digital-id";
}
