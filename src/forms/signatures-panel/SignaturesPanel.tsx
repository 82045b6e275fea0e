/*
 * Lists what is known of the signatures in the open drawing: seals, checked signatures, records
 * stamped through requests, and fields still to be signed. Opening the panel starts the check, and
 * its progress, failure and results come back through the shared signature state rather than from
 * the call. Each group has its own kind of card, and most rows lead to a page. The panel itself
 * remembers just whether the form for requests is open.
 */
import "./signaturesPanel.css";
import { RequestSignaturesPanel } from "@app/collab/signing-requests/panel/RequestSignaturesPanel";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { goTo } from "@app/state/engine-access/engineCommands";
import { reachesServers } from "@app/state/reachesServers";
import { showRightPanel } from "@app/state/sidePanels";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { Empty, Notice, Progress } from "@app/widgets/notices";
import { PanelHead } from "@app/widgets/Panel";
import type { SealCheck } from "@quorvel/forms/digital/verification/seals-and-findings/checkSeals";
import { useEffect, useState } from "react";
import { ensureChecked } from "../signing-client/checking";
import { openSign, useSignatures } from "../signing-client/signaturesState";
import type { StampedRecord } from "../signing-client/stampedRecords";
import { SealBadge, SignatureBadge } from "./badges";
import { SignatureCard } from "./SignatureCard";
import { coversWholeFile, dateTimeText, sealNote, signatureBanner } from "./signatureTexts";
import { TrustedCertificates } from "./TrustedCertificates";

/** What is known of the signatures of the drawing in front. */
export function SignaturesPanel() {
  // Takes the whole state, so a change to any part of it renders the panel again.
  const state = useSignatures((all) => all);
  const { checking, percent, error, signatures, seals, unsigned, stamped } = state;
  const doc = useAppStore((app) => app.doc);
  // Until then the check isn't started, signing is disabled and the empty text asks for a drawing.
  const isReady = doc.phase === "ready";
  // Lives with the panel, so the form is closed again when the panel is next mounted.
  const [isRequesting, setIsRequesting] = useState(false);
  // Drawings that don't look signed are read only for those who want to know.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another record is another drawing, or other pages
  useEffect(() => {
    // Runs when the panel opens on a ready drawing and again for each new `doc` record. The
    // promise is left alone because the outcome is read from the signature state.
    if (isReady) void ensureChecked();
  }, [isReady, doc]);
  // Judges all signatures together, and may give nothing, in which case no notice is shown.
  const banner = signatureBanner(signatures);
  // All four lists have to be empty. The empty text also waits until no check is running and none
  // has failed, so it doesn't claim that there are no signatures before that is known.
  const isEmpty = [signatures, seals, unsigned, stamped].every(({ length }) => length === 0);
  // A running check shows a plain text while `percent` is null and a bar once there is a number, 0
  // included. A count of 0 becomes undefined, so the title has no number. Whether the file is
  // covered is asked of the signatures as a whole, so the stamped records are either all shown as
  // sealed or all as not sealed.
  return (
    <section className="panel signatures-panel" aria-label="Signatures">
      <PanelHead title="Signatures" count={signatures.length || undefined} onClose={() => showRightPanel(null)}>
        {reachesServers() && (
          <BarButton
            icon="send"
            label="Request signatures"
            pressed={isRequesting}
            onClick={() => setIsRequesting(!isRequesting)}
          />
        )}
        <BarButton icon="signature" label="Sign digitally" disabled={!isReady} onClick={() => openSign()} />
      </PanelHead>
      <div className="body">
        {isRequesting && <RequestSignaturesPanel />}
        {checking && percent === null && <Empty text="Checking" />}
        {checking && percent !== null && <Progress label="Checking" done={percent} total={100} text={`${percent} %`} />}
        {banner && <Notice {...banner} />}
        {error !== null && <Notice tone="error" text="Signatures could not be read." />}
        {isEmpty && !checking && error === null && (
          <Empty text={isReady ? "No digital signatures." : "Open a drawing to see its signatures."} />
        )}
        {seals.length > 0 && <Seals seals={seals} />}
        <ul className="cards" aria-label="Signatures">
          {signatures.map((check) => (
            <SignatureCard key={`${check.revision} ${check.field}`} check={check} />
          ))}
          {stamped.map((record, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two records may say the same
            <StampedCard key={index} record={record} isSealed={coversWholeFile(signatures)} />
          ))}
          {unsigned.map(({ field, page, showsSigner }) => (
            <li key={field} className="signature-card">
              <div className="row">
                <PageButton page={page}>
                  <SignatureBadge badge="unsigned" />
                  <span className="cut">{field}</span>
                  <span className="quiet">{showsSigner ? "Not signed any more" : "Empty"}</span>
                </PageButton>
                <Button label={`Sign ${field}`} onClick={() => openSign(field)}>
                  Sign
                </Button>
              </div>
            </li>
          ))}
        </ul>
        <TrustedCertificates />
      </div>
    </section>
  );
}

/**
 * What the buttons of seals, stamped records and unsigned fields have in common.
 */
interface PageButtonProps {
  /** Counted from 0; null when there is nowhere to go. */
  readonly page: number | null;
  readonly children: React.ReactNode;
}

/**
 * Without a page the button is disabled and has no tooltip, but still shows its content. Page 0 is
 * a real page, so the tests compare with null: a plain truth test would disable the button for the
 * first page.
 */
function PageButton({ page, children }: PageButtonProps) {
  return (
    <button
      type="button"
      className="who"
      title={page === null ? undefined : `Page ${page + 1}`}
      disabled={page === null}
      onClick={() => page !== null && goTo(page + 1)}
    >
      {children}
    </button>
  );
}

/**
 * Called with at least one seal. The place in the list is part of each key, so several copies of a
 * seal in one field stay apart.
 */
function Seals({ seals }: { readonly seals: readonly SealCheck[] }) {
  // Sums up all the seals, and stands above the list when there is something to say.
  const note = sealNote(seals);
  return (
    <>
      {note && <Notice {...note} />}
      <ul className="cards" aria-label="Seals">
        {seals.map(({ state, text, page, field }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: copies of a seal have nothing but their place
          <li key={`${field} ${index}`} className="signature-card">
            <div className="row">
              <PageButton page={page}>
                <SealBadge badge={state} />
                <span className="cut">{`Seal, page ${page + 1}`}</span>
                <span className="quiet whole">{text}</span>
              </PageButton>
            </div>
          </li>
        ))}
      </ul>
    </>
  );
}

/** Such a record is a plain text of the file: without a signature over it, it proves nothing. */
function StampedCard({ record, isSealed }: { readonly record: StampedRecord; readonly isSealed: boolean }) {
  // `at` is a text that can be parsed as a date, or null when no time was recorded.
  const { field, page, name, at } = record;
  // The comma belongs to the time, so a record without one reads "Signed by Ada" with nothing
  // trailing. `Date.parse` turns the text into the milliseconds that `dateTimeText` is given.
  const time = at === null ? "" : `, ${dateTimeText(Date.parse(at))}`;
  // A record that isn't sealed says so in the chip, in its tooltip and after the name, so the name
  // is not taken for a proven signer. `|| undefined` leaves the attribute out for a sealed one,
  // where React would otherwise write "false" and a style that asks for the attribute would still
  // match.
  return (
    <li className="signature-card" data-unsealed={!isSealed || undefined}>
      <div className="row">
        <PageButton page={page}>
          <span className="chip" title={isSealed ? undefined : "Not sealed: no signature covers this record"}>
            {isSealed ? "Signed through a request" : "Not sealed"}
          </span>
          <span className="cut">{field}</span>
          <span className="quiet whole">{`Signed by ${name}${time}${isSealed ? "" : " (not sealed)"}`}</span>
        </PageButton>
      </div>
    </li>
  );
}
