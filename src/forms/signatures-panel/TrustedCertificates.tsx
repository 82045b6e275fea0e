/*
 * Renders a collapsible section that lists the trusted certificates, lets the person add one from
 * a file or remove one, and holds the settings for asking about revocation online. The trust list,
 * the online flag and the relay address live in the shared signatures store: the components read
 * them through selectors and change them through the functions of the trust module. The online
 * switch shows only where reachesServers() is true, and the relay field only once that switch is
 * on as well.
 */
import { reachesServers } from "@app/state/reachesServers";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { FileButton } from "@app/widgets/button/FileButton";
import { CheckRow } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Section } from "@app/widgets/Panel";
import { formatName, holderName } from "@quorvel/forms/digital/certificates/certificateNames";
import { useState } from "react";
import { useSignatures } from "../signing-client/signaturesState";
import { TRUST_FILE_TYPES } from "../signing-client/signingSettings";
import { addTrustFile, setOnline, setRelay, untrust } from "../signing-client/trust";
import { relayAddressProblem } from "./signatureTexts";

/** Whom the person trusts, and how revocation is asked about. */
export function TrustedCertificates() {
  // The section starts closed, and since this is component state, it is closed again after a
  // remount.
  const [isOpen, setIsOpen] = useState(false);
  const trust = useSignatures((state) => state.trust);
  const online = useSignatures((state) => state.online);
  const title = (
    <>
      Trusted certificates <span className="count">{trust.length}</span>
    </>
  );
  return (
    <Section title={title} open={isOpen} onToggle={() => setIsOpen(!isOpen)}>
      <div className="trusted">
        {trust.length === 0 ? (
          <p className="quiet">None yet.</p>
        ) : (
          <ul aria-label="Trusted certificates">
            {trust.map((certificate) => {
              // A serial number is unique only within its issuer, so the key below joins the two.
              const name = holderName(certificate.subject);
              return (
                <li
                  key={`${certificate.serial} ${formatName(certificate.issuer)}`}
                  title={formatName(certificate.subject)}
                >
                  <span className="cut fill">{name}</span>
                  <span className="count">{new Date(certificate.notAfter).getUTCFullYear()}</span>
                  <BarButton
                    icon="trash"
                    label={`Remove ${name}`}
                    help="Remove"
                    small
                    onClick={() => untrust(certificate)}
                  />
                </li>
              );
            })}
          </ul>
        )}
        <FileButton
          icon="addColour"
          label="Certificate file"
          accept={TRUST_FILE_TYPES}
          onPick={([file]) => addTrustFile(file!)}
        >
          Add
        </FileButton>
        {reachesServers() && (
          <div title="Ask the certificates' issuers whether they were revoked (OCSP, revocation lists)">
            <CheckRow label="Check revocation online" value={online} onChange={setOnline} />
          </div>
        )}
        {reachesServers() && online && <RelayField />}
      </div>
    </Section>
  );
}

/**
 * Edits a draft of the relay address, which reaches the store only when the field loses focus.
 * Enter blurs the input, so both ways of finishing go through take().
 */
function RelayField() {
  const relay = useSignatures((state) => state.relay);
  // The stored address only seeds the draft; a later change in the store does not show here until
  // the field is mounted anew.
  const [typed, setTyped] = useState(relay);
  const problem = relayAddressProblem(typed);
  const take = () => {
    if (problem) setTyped(relay);
    else setRelay(typed);
  };
  return (
    <Field label="Relay" error={problem}>
      <input
        className="input"
        type="url"
        value={typed}
        placeholder="None: ask issuers directly"
        title={problem ?? "Revocation requests go through this address, for issuers that do not answer browsers"}
        spellCheck={false}
        autoComplete="off"
        onChange={({ target }) => setTyped(target.value)}
        onBlur={take}
        onKeyDown={({ key, currentTarget }) => key === "Enter" && currentTarget.blur()}
      />
    </Field>
  );
}
