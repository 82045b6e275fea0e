/*
 * Gathers what a digital signature needs and hands it to sign in one go. The signing request in
 * the signatures store decides whether a form shows at all; the form then holds the identity, the
 * place and the remaining wishes in its own state until submit reads them together. Drawing a new
 * field closes the form, so the answers wait in the outer component and return with the request
 * that names the drawn field. Signing runs on after the dialog is closed, so a failure is told
 * either in the form or as a toast.
 */
import "./signingDialogs.css";
import { showToast } from "@app/state/app-store/toasts";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { listDigitalIds } from "@app/state/digital-ids/digitalIds";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Notice } from "@app/widgets/notices";
import { wait } from "@quorvel/core/events/wait";
import type { DocMdpLevel } from "@quorvel/forms/digital/verification/revisions/signaturesAndChanges";
import { type ReactNode, useEffect, useId, useState } from "react";
import { useForms } from "../formsStore";
import { ensureChecked } from "../signing-client/checking";
import { placedSignatures } from "../signing-client/placedSignatures";
import { desktopSigns } from "../signing-client/routeSignRequest";
import { closeSign, type SigningRequest, signaturesStore, useSignatures } from "../signing-client/signaturesState";
import { isSealed, leavesMarkupsOut, sign, WOULD_BREAK } from "../signing-client/signing";
import { CERTIFY_OPTIONS, lastTsaUrl, signingSettings, TSA_SERVERS } from "../signing-client/signingSettings";
import { setAddValidation } from "../signing-client/trust";
import { IdentityFields } from "./IdentityFields";
import { type IdentityDraft, isIdentityComplete, NO_IDENTITY, signingIdentityOf } from "./identity";
import { drawFieldToSign, targetChoices, usualChoice } from "./targets";

const SEAL_HELP =
  "The picture becomes a seal: a marked signature field that reads 'Digitally sealed by' your certificate name and the date. A copy of the picture elsewhere is not signed, and the Signatures panel says so. Any change to the file after sealing makes the seal not valid.";

/** Shown while somebody wants to sign. */
export function SignDigitallyDialog() {
  const request = useSignatures(({ signing }) => signing);
  // Lives here and not in the form, which unmounts while the person draws a field.
  const [filledIn, setFilledIn] = useState<FilledIn | null>(null);
  // The key gives a request for another field or level a fresh form, because the form takes its
  // starting values only at its first render. A request without a field never gets the kept
  // answers.
  return (
    request && (
      <SignForm
        key={`${request.field} ${request.certify}`}
        request={request}
        filledIn={request.field === null ? null : filledIn}
        keep={setFilledIn}
      />
    )
  );
}

/** What waits while the person draws a field for the signature. */
interface FilledIn {
  /**
   * Holds the picked file's bytes and the password too, so neither is asked for again after
   * drawing.
   */
  readonly identity: IdentityDraft;
  readonly wishes: Wishes;
}

interface SignFormProps {
  readonly request: SigningRequest;
  readonly filledIn: FilledIn | null;
  /**
   * Null drops what was kept.
   */
  readonly keep: (filledIn: FilledIn | null) => void;
}

/** What is asked beside the certificate and the place. */
interface Wishes {
  readonly reason: string;
  readonly location: string;
  /**
   * 0 means no certification; it becomes null for sign and undefined for drawFieldToSign.
   */
  readonly certify: DocMdpLevel | 0;
  readonly timestamp: boolean;
  /**
   * Stays filled in while the time stamp is off; submit then passes an empty address instead.
   */
  readonly server: string;
  /**
   * The wish alone: it can be true while the file takes no further page, so it is combined with
   * takesPage wherever it is shown or used.
   */
  readonly auditPage: boolean;
  readonly auditRecord: boolean;
}

function SignForm({ request, filledIn, keep }: SignFormProps) {
  const state = useSignatures((all) => all);
  const { signatures, busy, relay, addValidation } = state;
  useAppStore(({ dirty }) => dirty); // a save brings the markups into the copy
  useForms(({ version }) => version); // lists the fields of the form, too
  const [identity, setIdentity] = useState<IdentityDraft>(filledIn?.identity ?? NO_IDENTITY);
  const [error, setError] = useState<string | null>(null);
  // Kept answers win over the request and the stored settings. Their certify level agrees with the
  // request after drawing, as drawFieldToSign passes the same level on to openSign.
  const [wishes, setWishes] = useState<Wishes>(
    () =>
      filledIn?.wishes ?? {
        reason: "",
        location: "",
        certify: request.certify ?? 0,
        timestamp: signingSettings.timestamp.get(),
        server: lastTsaUrl(),
        auditPage: signingSettings.auditPage.get(),
        auditRecord: signingSettings.auditRecord.get(),
      },
  );
  const wish = (patch: Partial<Wishes>) => setWishes((before) => ({ ...before, ...patch }));
  // The placed marks are read once, at the first render, whereas targetChoices looks up the form's
  // fields again at each render.
  const [placed] = useState(() => placedSignatures(frontDrawing()?.store.all() ?? [], engineInFront().readerSpace));
  const choices = targetChoices(placed, state);
  // Null means that the person has not chosen yet, so the usual choice applies and may still move.
  // With one unsigned field "Owner" and no marks it is "field:Owner", and picking a certify level
  // turns it into "invisible".
  const [chosenValue, setChosenValue] = useState<string | null>(
    request.field === null ? null : `field:${request.field}`,
  );
  // A value that is no longer listed, such as a field that has been signed meanwhile, falls back
  // to the usual choice. That is never "new", because "invisible" stands before it in the list and
  // passes in both cases.
  const chosen = choices.find(({ value }) => value === chosenValue) ?? usualChoice(choices, wishes.certify !== 0);
  // Null until the box is touched; until then the chosen mark's own unsignedSeal decides. Choosing
  // another target sets it back to null, so a tick meant for one mark does not carry over to the
  // next.
  const [typedSeal, setSeal] = useState<boolean | null>(null);
  const isVisible = chosen.target !== "new" && chosen.target.kind !== "invisible";
  const seal = isVisible && (typedSeal ?? chosen.placed?.unsignedSeal ?? false);
  const hasSignatures = signatures.length > 0;
  const signed = frontDrawing();
  const lacksMarkups = hasSignatures && signed !== null && leavesMarkupsOut(signed);
  // Asked once, when the form opens; with no drawing in front it counts as not sealed.
  const [isFileSealed] = useState(() => {
    const drawing = frontDrawing();
    return drawing !== null && isSealed(drawing);
  });
  // An added page would change what an earlier signature or seal covers, so the audit page is open
  // only to a file with neither.
  const takesPage = !hasSignatures && !isFileSealed;

  useEffect(() => {
    // This form has already copied the kept answers into its state, so dropping them here loses
    // nothing and keeps them from turning up in a later request.
    keep(null);
    void ensureChecked();
    // The first stored ID is only a default: one that is already in the draft, such as after
    // drawing a field, stays.
    listDigitalIds().then(
      ([first]) => setIdentity((before) => ({ ...before, storedId: before.storedId ?? first ?? null })),
      () => {}, // the list stays empty, and says so
    );
  }, [keep]);

  // "new" is an action and not a place to sign, so it never becomes the chosen value.
  const chooseTarget = (value: string) => {
    if (value === "new") {
      // Has to come before closeSign, which takes this form and its state away.
      keep({ identity, wishes });
      // The rest of the key that chose it belongs to the list, and not to what has the focus without the dialog.
      void wait(0).then(() => {
        closeSign();
        // Opens a request for the new field once it is drawn, and that brings the dialog back with
        // the kept answers.
        drawFieldToSign(wishes.certify || undefined);
      });
      return;
    }
    setChosenValue(value);
    setSeal(null);
  };

  const canSign = !busy && isIdentityComplete(identity);
  // Checks canSign itself, because Enter in a field submits the form without going through the
  // disabled button.
  const submit = async () => {
    const { target } = chosen;
    if (!canSign || target === "new") return;
    setError(null);
    // Remembered before signing starts, so the choices last even if it fails. For the audit page
    // the wish is stored, not whether this file could take one.
    for (const name of ["timestamp", "auditPage", "auditRecord"] as const) signingSettings[name].set(wishes[name]);
    // Reading a stored ID takes time, and the person may switch drawings meanwhile. The comparison
    // after the wait keeps the signature from going to a drawing the form was not filled in for.
    const drawing = frontDrawing();
    // A failed read ends up as null, the same as an ID that is gone, and both give the same
    // sentence below.
    const key = await signingIdentityOf(identity).catch(() => null);
    if (frontDrawing() !== drawing) return; // the dialog has closed with it
    // The result is a sentence on failure and empty on success. The certify level 0 becomes null
    // here, and an unwanted time stamp becomes an empty address.
    const failure = key
      ? await sign({
          identity: key,
          target,
          reason: wishes.reason,
          location: wishes.location,
          certify: wishes.certify || null,
          timestampUrl: wishes.timestamp ? wishes.server : "",
          validation: addValidation,
          auditPage: wishes.auditPage && takesPage,
          auditRecord: wishes.auditRecord,
          seal,
        })
      : "That digital ID is no longer in the list";
    if (!failure) return;
    // The person may have closed the dialog meanwhile.
    if (signaturesStore.get().signing === request) setError(failure);
    else showToast(`Signing failed: ${failure}`, "error");
  };

  // The button is handed to the shell as its footer and not placed among the form's children, so
  // it calls submit by itself. The hidden submit input inside the form is what lets Enter do the
  // same.
  const foot = (
    <>
      <span className="fill quiet">
        {desktopSigns() ? "Signed in the app, not the page" : "Signed in a separate worker; nothing is uploaded"}
      </span>
      <Button kind="primary" disabled={!canSign} busy={busy} onClick={() => void submit()}>
        {busy ? "Signing" : "Sign and download"}
      </Button>
    </>
  );
  return (
    <DialogShell title="Sign digitally" onClose={closeSign} holdsBackdrop={busy} footer={foot}>
      <Form className="signing-form" onSubmit={() => void submit()}>
        <IdentityFields
          draft={identity}
          onChange={(patch) => setIdentity((before) => ({ ...before, ...patch }))}
          onError={setError}
        />
        <Field label="Signature">
          <Choice label="Signature" value={chosen.value} choices={choices} onChange={chooseTarget} />
        </Field>
        {isVisible && (
          <Help text={SEAL_HELP}>
            <CheckRow label="Seal" value={seal} onChange={setSeal} />
          </Help>
        )}
        {lacksMarkups && (
          <Notice
            tone="info"
            text="Markups made since opening are not in the signed copy, so that earlier signatures stay valid."
          />
        )}
        <TextFields wishes={wishes} onChange={wish} />
        <TimeFields wishes={wishes} onChange={wish} isUnreachable={!desktopSigns() && !relay} />
        <div>
          <Help text="Asks the issuers whether the certificates are revoked and keeps the answers in the file, so the signature checks offline later">
            <CheckRow label="Add validation data" value={addValidation} onChange={setAddValidation} />
          </Help>
          <Help
            text={
              takesPage
                ? "A last page, covered by the signature: who signed, the trusted time, the document's hash before signing, the reason, place and certificate"
                : `Another page ${WOULD_BREAK}`
            }
          >
            <CheckRow
              label="Add an audit trail page"
              value={wishes.auditPage && takesPage}
              disabled={!takesPage}
              onChange={(auditPage) => wish({ auditPage })}
            />
          </Help>
          <Help text="A JSON record beside the file, with the hashes before and after signing and the time stamp">
            <CheckRow
              label="Save the audit record (.json)"
              value={wishes.auditRecord}
              onChange={(auditRecord) => wish({ auditRecord })}
            />
          </Help>
        </div>
        {error && <Notice tone="error" text={error} />}
        <input type="submit" hidden />
      </Form>
    </DialogShell>
  );
}

function Help({ text, children }: { readonly text: string; readonly children: ReactNode }) {
  return <div title={text}>{children}</div>;
}

interface WishFieldsProps {
  readonly wishes: Wishes;
  readonly onChange: (patch: Partial<Wishes>) => void;
}

/**
 * The certify level chosen here also affects the place: as long as the person has not picked one,
 * certifying passes over the form's fields.
 */
function TextFields({ wishes: { reason, location, certify }, onChange }: WishFieldsProps) {
  return (
    <>
      <Field label="Reason">
        <input
          className="input"
          value={reason}
          maxLength={120}
          placeholder="Optional"
          onChange={({ target }) => onChange({ reason: target.value })}
        />
      </Field>
      <Field label="Place">
        <input
          className="input"
          value={location}
          maxLength={80}
          placeholder="Optional, e.g. Cape Town"
          onChange={({ target }) => onChange({ location: target.value })}
        />
      </Field>
      <Field label="Certify">
        <Choice
          label="Certify"
          value={certify}
          choices={CERTIFY_OPTIONS}
          onChange={(level) => onChange({ certify: level })}
        />
      </Field>
    </>
  );
}

interface TimeFieldsProps extends WishFieldsProps {
  /**
   * True in a browser without a relay. It only brings up the warning; signing stays possible.
   */
  readonly isUnreachable: boolean;
}

function TimeFields({ wishes: { timestamp, server }, onChange, isUnreachable }: TimeFieldsProps) {
  // Ties the input to its list of suggestions by an id that is unique on the page. Any other
  // address can still be typed.
  const listId = useId();
  return (
    <>
      <Help text="A time stamping authority confirms the time of signing, independently of this computer's clock">
        <CheckRow
          label="Trusted time stamp"
          value={timestamp}
          onChange={(isWanted) => onChange({ timestamp: isWanted })}
        />
      </Help>
      {timestamp && (
        <Field label="Server">
          <input
            className="input"
            aria-label="Time stamp server"
            list={listId}
            value={server}
            spellCheck={false}
            autoComplete="off"
            onChange={({ target }) => onChange({ server: target.value })}
          />
        </Field>
      )}
      <datalist id={listId}>
        {TSA_SERVERS.map(({ url, label }) => (
          <option key={url} value={url} label={label} />
        ))}
      </datalist>
      {timestamp && isUnreachable && (
        <Notice
          tone="warn"
          text="Time stamp servers do not answer browsers directly: set the relay in the Signatures panel, or use the desktop app."
        />
      )}
    </>
  );
}
