/*
 * Shows a signature as a row with a few facts, and unfolds its findings and actions on demand. The
 * texts and rows are worked out elsewhere from the same check, so what is kept here is just which
 * parts are open. Whether an action is offered depends on the check, on the other signatures and
 * on whether servers can be reached.
 */
import { goTo } from "@app/state/engine-access/engineCommands";
import { reachesServers } from "@app/state/reachesServers";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { signatureFindings } from "@quorvel/forms/digital/verification/seals-and-findings/signatureFindings";
import type { SignatureCheck } from "@quorvel/forms/digital/verification/signature-check/signatureCheck";
import { useState } from "react";
import { addValidation } from "../signing-client/addingValidation";
import { useSignatures } from "../signing-client/signaturesState";
import { trustSignature } from "../signing-client/trust";
import { SignatureBadge } from "./badges";
import { signatureLabel } from "./signatureLabels";
import { canAddValidation, dateTimeText, type Fact, signatureCardRows, signatureDetails } from "./signatureTexts";

/** One signature: who and when, what that is worth, and on demand why. */
export function SignatureCard({ check }: { readonly check: SignatureCheck }) {
  // The status is mounted just while this is true, so closing it also folds its details again.
  const [isOpen, setIsOpen] = useState(false);
  const { page, invisible, signingTime, badge } = check;
  // Serves as the visible name and as its tooltip, because the name may be cut short in the row.
  const label = signatureLabel(check);
  // The arrow calls this, and so does the name when the signature has no page to go to. Otherwise
  // the name leads to the page: pages count from 0 in the check and from 1 in `goTo`, so page 0
  // becomes 1.
  const toggle = () => setIsOpen(!isOpen);
  return (
    <li className="signature-card">
      <div className="row">
        <BarButton
          icon={isOpen ? "chevronDown" : "chevronRight"}
          label={isOpen ? "Hide status" : "Show status"}
          opens={isOpen}
          small
          onClick={toggle}
        />
        <button
          type="button"
          className="who"
          title={page === null || invisible ? label : `Go to page ${page + 1}`}
          onClick={() => (page === null ? toggle() : goTo(page + 1))}
        >
          <SignatureBadge badge={badge} />
          <span className="cut" title={label}>
            {label}
          </span>
          <span className="quiet">{signingTime === null ? "" : dateTimeText(signingTime)}</span>
        </button>
      </div>
      <Facts rows={signatureCardRows(check)} />
      {isOpen && <Status check={check} />}
    </li>
  );
}

/**
 * Rendered inside an open card. Findings are keyed by topic and text together, so one topic can
 * have several of them.
 */
function Status({ check }: { readonly check: SignatureCheck }) {
  const [hasDetails, setHasDetails] = useState(false);
  // The whole list is needed because `canAddValidation` is given the other signatures besides this
  // one.
  const all = useSignatures(({ signatures }) => signatures);
  // Shared by all cards, so work started from one disables the validation button in the others as
  // well.
  const isBusy = useSignatures(({ busy }) => busy);
  const { trust, certificate, document, digest } = check;
  // Trust is offered where the signer is what is in doubt: there must be a certificate to trust,
  // the document must be "ok" and the digest must not be "invalid". A digest in another state
  // doesn't stand in the way.
  const canTrust = trust === "untrusted" && certificate && document === "ok" && digest !== "invalid";
  // Without servers the button is left out altogether, while being busy just disables it.
  const canValidate = reachesServers() && canAddValidation(check, all);
  return (
    <div className="status">
      <ul className="findings">
        {signatureFindings(check, dateTimeText).map(({ topic, tone, text }) => (
          <li key={`${topic} ${text}`} data-tone={tone}>
            {text}
          </li>
        ))}
      </ul>
      <div className="actions">
        {canTrust && <Button onClick={() => trustSignature(check)}>Trust</Button>}
        {canValidate && (
          <Button
            disabled={isBusy}
            help="Keep revocation answers in a copy of the file, so this signature checks offline later"
            onClick={() => void addValidation()}
          >
            Add validation data
          </Button>
        )}
        <button type="button" className="btn" aria-expanded={hasDetails} onClick={() => setHasDetails(!hasDetails)}>
          {hasDetails ? "Less" : "Details"}
        </button>
      </div>
      {hasDetails && <Facts rows={signatureDetails(check)} />}
    </div>
  );
}

/**
 * Used for the short rows of the card and for the long ones under the details. Rows are keyed by
 * label, so labels within one list have to differ.
 */
function Facts({ rows }: { readonly rows: readonly Fact[] }) {
  return (
    <dl className="facts">
      {rows.map(({ label, value, tone }) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd data-tone={tone}>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
