/*
 * Edits the identity part of a signing draft that the parent owns. The chosen source decides which
 * group of fields is mounted, and each group reports its changes as a patch through onChange and
 * its failures as a sentence through onError, where null clears the last one. Files are inspected
 * and test certificates made in the signing worker. A finished test certificate is handed over as
 * a picked file, so from then on it is treated like any other file.
 */
import { keepFile } from "@app/drawings/exporting/downloads";
import { dayText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { addDigitalId, desktopIdStore, useDigitalIds } from "@app/state/digital-ids/digitalIds";
import { Button } from "@app/widgets/button/Button";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import type { StoreCertificate } from "@quorvel/core/bridge/signing";
import type { CertificateSummary } from "@quorvel/forms/digital/keys/test-ids/certificateSummary";
import { useEffect, useState } from "react";
import { desktopSigns, storeCertificates } from "../signing-client/routeSignRequest";
import { ID_FILE_TYPES } from "../signing-client/signingSettings";
import { inspectIdFile, makeTestIdFile } from "../signing-client/signingWorker";
import type { IdentityDraft, IdentitySource } from "./identity";
import { PasswordInput } from "./PasswordInput";
import { type PickedBytes, PickFileField } from "./PickFileField";

/**
 * A patch holds only the changed properties of the draft; the parent is expected to merge it into
 * the rest.
 */
interface IdentityFieldsProps {
  readonly draft: IdentityDraft;
  readonly onChange: (patch: Partial<IdentityDraft>) => void;
  readonly onError: (sentence: string | null) => void;
}

/**
 * Falls back to the given sentence when the error has no message or an empty one, and also when
 * null was thrown.
 */
const messageOf = (error: unknown, otherwise: string) => (error as Error | null)?.message || otherwise;

/** Where the certificate comes from, and what it takes to use it. */
export function IdentityFields(props: IdentityFieldsProps) {
  const { draft, onChange, onError } = props;
  // The list is built on each render, and the certificate store is offered only where
  // desktopSigns() says so.
  const sources: readonly { readonly value: IdentitySource; readonly label: string }[] = [
    { value: "file", label: "Certificate file (.pfx or .p12)" },
    { value: "stored", label: "Stored digital ID" },
    ...(desktopSigns() ? [{ value: "store", label: "Windows certificate store" } as const] : []),
    { value: "test", label: "Make a test certificate" },
  ];
  const { source, summary } = draft;
  return (
    <>
      <Field label="Certificate">
        <Choice
          label="Certificate"
          value={source}
          choices={sources}
          onChange={(chosen) => {
            // Only the source changes. What was entered for the other sources stays in the draft,
            // so the person finds it again on switching back.
            onChange({ source: chosen });
            onError(null);
          }}
        />
      </Field>
      {source === "file" && <FileFields {...props} />}
      {source === "store" && <StoreFields {...props} />}
      {source === "stored" && <StoredIdFields {...props} />}
      {source === "test" && <TestFields {...props} />}
      {source === "file" && summary && <Signer summary={summary} />}
    </>
  );
}

/**
 * Says who will sign, with the most serious finding first: an expired test certificate is reported
 * as expired, and a test certificate isn't described as merely self-signed.
 */
function Signer({ summary }: { readonly summary: CertificateSummary }) {
  const { name, issuer, notAfter, test, selfSigned } = summary;
  // The expiry is in milliseconds since 1970, as Date.now() is.
  if (notAfter < Date.now()) {
    return <Notice tone="error" text={`Signs as ${name}, but this certificate expired on ${dayText(notAfter)}`} />;
  }
  if (test) {
    // The notice says in its own words that this is a test, so the ending is cut: "A B (test
    // certificate)" becomes "A B".
    const person = name.replace(/ \(test certificate\)$/, "");
    return <Notice tone="warn" text={`Signs as ${person} (test certificate: identity not verified)`} />;
  }
  if (selfSigned) return <Notice tone="warn" text={`Signs as ${name} (self-signed: identity not verified)`} />;
  return <Notice tone="info" text={`Signs as ${name}, issued by ${issuer}`} />;
}

function FileFields({ draft: { file, password }, onChange, onError }: IdentityFieldsProps) {
  // Runs when the password field loses the focus, not on each key, so half-typed passwords aren't
  // tried. With no file or no password there is nothing to inspect yet.
  const inspect = async () => {
    if (!file || !password) return;
    try {
      onChange({ summary: await inspectIdFile(file.bytes, password) });
      onError(null);
    } catch (error) {
      onError(messageOf(error, "That file could not be read"));
    }
  };
  // A summary holds for one file with one password. Changing either clears it, and with it the
  // notice about the signer, until the next inspection.
  const change = (patch: Partial<IdentityDraft>) => {
    onChange({ ...patch, summary: null });
    onError(null);
  };
  return (
    <>
      <PickFileField
        label="File"
        prompt="Choose .pfx or .p12"
        types={ID_FILE_TYPES}
        file={file}
        onPick={(picked) => change({ file: picked })}
        onFailure={onError}
      />
      <PasswordInput
        label="Password"
        value={password}
        onChange={(text) => change({ password: text })}
        onLeave={() => void inspect()}
      />
    </>
  );
}

function StoreFields({ draft: { thumbprint }, onChange }: IdentityFieldsProps) {
  // Null means that the store is still being read, and an empty list that it has no usable
  // certificate. The waiting text below depends on the difference.
  const [certificates, setCertificates] = useState<readonly StoreCertificate[] | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the store is read once, when it is chosen
  useEffect(() => {
    void storeCertificates().then((found) => {
      setCertificates(found);
      // The person may have chosen one before they drew a field, or looked at other sources.
      const chosen = found.find((certificate) => certificate.thumbprint === thumbprint) ?? found[0];
      // Keeps the certificate chosen earlier if the store still has it, otherwise takes the first.
      // With an empty store the draft gets null, so no stale thumbprint remains.
      onChange({ thumbprint: chosen?.thumbprint ?? null });
    });
  }, []);
  const waiting = certificates === null ? "Reading the store..." : "No certificate with a private key";
  const choices = (certificates ?? []).map(({ thumbprint: value, name, issuer, notAfter }) => {
    return { value, label: `${name} (${issuer}, until ${dayText(notAfter)})` };
  });
  // While there are no certificates, the disabled choice shows one entry with an empty value. It
  // matches the empty text used for a missing thumbprint, so the waiting text is what appears
  // selected.
  return (
    <Field label="From store">
      <Choice
        label="From store"
        value={thumbprint ?? ""}
        choices={choices.length > 0 ? choices : [{ value: "", label: waiting }]}
        disabled={choices.length === 0}
        onChange={(chosen) => onChange({ thumbprint: chosen })}
      />
    </Field>
  );
}

/**
 * Picks one of the stored IDs, or adds one in place. The password is asked here only where there
 * is no desktop ID store.
 */
function StoredIdFields({ draft: { storedId, password }, onChange, onError }: IdentityFieldsProps) {
  const ids = useDigitalIds();
  const [isAdding, setIsAdding] = useState(false);
  const choices = ids.map(({ id, subject, notAfter }) => {
    return { value: id, label: `${subject} (until ${dayText(notAfter)})` };
  });
  return (
    <>
      {ids.length === 0 ? (
        <p className="quiet">No digital ID is stored yet.</p>
      ) : (
        <Field label="Digital ID">
          <Choice
            label="Digital ID"
            value={storedId?.id ?? ""}
            choices={choices}
            onChange={(chosen) => {
              // The password belonged to the ID chosen before, so it is emptied together with the
              // change.
              onChange({ storedId: ids.find(({ id }) => id === chosen) ?? null, password: "" });
              onError(null);
            }}
          />
        </Field>
      )}
      {ids.length > 0 && !desktopIdStore() && (
        <PasswordInput label="Password" value={password} onChange={(text) => onChange({ password: text })} />
      )}
      {isAdding ? (
        <AddId onChange={onChange} onError={onError} onClose={() => setIsAdding(false)} />
      ) : (
        <div>
          <Button onClick={() => setIsAdding(true)}>{ids.length > 0 ? "Add another ID" : "Add an ID"}</Button>
        </div>
      )}
    </>
  );
}

interface AddIdProps extends Pick<IdentityFieldsProps, "onChange" | "onError"> {
  readonly onClose: () => void;
}

/**
 * Has its own file and password, apart from the draft, so cancelling leaves the draft as it was.
 */
function AddId({ onChange, onError, onClose }: AddIdProps) {
  const [file, setFile] = useState<PickedBytes | null>(null);
  const [password, setPassword] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  const add = async () => {
    // Enter in the password field calls this directly, past the disabled button, so the same
    // conditions are needed here.
    if (!file || !password || isBusy) return;
    setIsBusy(true);
    try {
      const storedId = await addDigitalId(file.bytes, password);
      // Selects the new ID at once and passes on the password just typed, so it needn't be typed
      // again. With a desktop ID store the draft's password stays empty.
      onChange({ storedId, password: desktopIdStore() ? "" : password });
      onError(null);
      showToast("Digital ID added.");
      onClose();
    } catch (error) {
      onError(messageOf(error, "That file could not be added"));
      // Needed only after a failure: on success onClose has already taken these fields away.
      setIsBusy(false);
    }
  };
  return (
    <fieldset className="add-id">
      <PickFileField
        label="ID file"
        prompt="Choose .pfx or .p12"
        types={ID_FILE_TYPES}
        file={file}
        onPick={setFile}
        onFailure={onError}
      />
      <PasswordInput label="ID password" value={password} onChange={setPassword} onEnter={() => void add()} />
      <div className="answers">
        <Button onClick={onClose}>Cancel</Button>
        <Button disabled={!file || !password} busy={isBusy} onClick={() => void add()}>
          Add ID
        </Button>
      </div>
    </fieldset>
  );
}

const TEST_NOTE =
  'A test certificate proves the file is unchanged and when it was signed, but not who signed it: readers show "identity not verified". For a bank or provider, use a certificate from a trusted authority.';
/**
 * The sentence for a password that is too short names this number in words of its own, so both
 * have to change together.
 */
const SHORTEST_PASSWORD = 4;

/**
 * Makes a certificate, has the person keep its file, and only then puts it into the draft.
 */
function TestFields({ onChange, onError }: IdentityFieldsProps) {
  const [typedName, setName] = useState("");
  const [password, setPassword] = useState("");
  const [isMaking, setIsMaking] = useState(false);
  const make = async () => {
    if (isMaking) return;
    // A name of blanks only counts as empty, and the trimmed name goes into both the certificate
    // and the file name.
    const name = typedName.trim();
    if (!name) return onError("Type the name to put on the test certificate");
    if (password.length < SHORTEST_PASSWORD) {
      return onError("Choose a password of at least 4 characters for the test certificate file");
    }
    setIsMaking(true);
    try {
      const { p12, info } = await makeTestIdFile(name, password);
      const kept = await keepFile(p12, `${name} test certificate.p12`, "application/x-pkcs12", null);
      // If the file wasn't kept, the draft stays untouched and the person can try again.
      if (!kept) return setIsMaking(false);
      // Choosing "file" as the source replaces these fields with the file fields, which is why
      // isMaking isn't reset on success. The summary comes along, so the signer is shown without
      // another inspection.
      onChange({ source: "file", file: { name: kept.name, bytes: p12 }, password, summary: info });
      onError(null);
      showToast("Test certificate made and downloaded. Keep the file and its password to sign with it again.");
    } catch (error) {
      setIsMaking(false);
      onError(messageOf(error, "The test certificate could not be made"));
    }
  };
  return (
    <>
      <Notice tone="info" text={TEST_NOTE} />
      <Field label="Name">
        <input
          className="input"
          value={typedName}
          maxLength={80}
          placeholder="Thandi Mokoena"
          onChange={({ target }) => setName(target.value)}
        />
      </Field>
      <PasswordInput label="File password" value={password} onChange={setPassword} onEnter={() => void make()} isNew />
      <div>
        <Button busy={isMaking} onClick={() => void make()}>
          {isMaking ? "Making" : "Make test certificate"}
        </Button>
      </div>
    </>
  );
}
