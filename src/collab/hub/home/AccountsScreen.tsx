/*
 * Shows two lists drawn from the hub's state: the connected accounts, with buttons to browse or
 * disconnect them, and the services, with their mode and what they still need. Service details
 * come from the catalogue, which works them out from the whole state, and SetUp and needsText turn
 * them into text. The screen keeps no state of its own; its buttons go through navigateHub and
 * disconnectAccount.
 */
import { navigateHub, useHubStore } from "@app/state/hubStore";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { disconnectAccount } from "../../cloud/connectors/connectAccount";
import { type ServiceMode, type ServiceState, serviceState, serviceStates } from "../../cloud/serviceCatalogue";
import { tellFailure } from "../../tellFailure";
import { whenText } from "../../whenText";
import { Blank } from "../shared/Blank";
import { HubSection, Screen } from "../shared/Screen";
import { AddAccountMenu } from "./AddAccountMenu";

/**
 * The Record type makes the compiler ask for a label whenever a mode is added.
 */
const MODES: Readonly<Record<ServiceMode, string>> = { live: "Ready", test: "Test service", off: "Off" };

/** The accounts of outside services that are connected, and what each service needs. */
export function AccountsScreen() {
  // The whole state is selected because serviceState and serviceStates take it whole, so any
  // change to it renders the screen again.
  const hub = useHubStore((state) => state);
  return (
    <Screen title="Accounts" actions={<AddAccountMenu />}>
      {hub.accounts.length === 0 ? (
        <Blank
          title="No accounts connected"
          text="Connect a folder on this computer, SharePoint or another drive to open drawings from it and save marked-up copies back."
        />
      ) : (
        <ul className="hub-rows">
          {hub.accounts.map(({ id, label, service, mode, connected }) => (
            <li key={id}>
              <span className="two-lines">
                <span className="cut">{label}</span>
                <span className="quiet">{`${serviceState(service, hub).spec.label}, connected ${whenText(connected)}`}</span>
              </span>
              {mode === "test" && <span className="chip">Test service</span>}
              <span className="fill" />
              {service !== "docusign" && (
                <Button label={`Browse ${label}`} onClick={() => navigateHub({ view: "account", account: id })}>
                  Browse
                </Button>
              )}
              <Button label={`Disconnect ${label}`} onClick={onFirstClick(() => tellFailure(disconnectAccount(id)))}>
                Disconnect
              </Button>
            </li>
          ))}
        </ul>
      )}
      <HubSection
        title="Services"
        lead="What each service needs before it can run for real. Without it, the service is off, or uses its test service when test services are on in Settings."
      >
        <ul className="hub-rows">
          {serviceStates(hub).map((state) => (
            <li key={state.spec.id}>
              <span className="two-lines">
                <span>{state.spec.label}</span>
                <SetUp {...state} />
              </span>
              <span className="fill" />
              <span className="chip">{MODES[state.mode]}</span>
            </li>
          ))}
        </ul>
      </HubSection>
    </Screen>
  );
}

/** What is missing, and for whoever sets the service up, how that is done. */
function SetUp(state: ServiceState) {
  const { credentials, setup, serverNote } = state.spec;
  // A service without a server note adds an empty text, which the filter below drops. The texts
  // also serve as React keys, so no two steps of a service should be alike.
  const steps = [...credentials.map(({ label, where }) => `${label}: ${where}`), ...setup, serverNote ?? ""];
  return (
    <details className="quiet">
      <summary>{needsText(state)}</summary>
      {steps.filter(Boolean).map((step) => (
        <p key={step}>{step}</p>
      ))}
    </details>
  );
}

function needsText({ spec, missing }: ServiceState): string {
  // Missing credentials come first: labels "Client ID" and "Tenant" give "Needs client id,
  // tenant". With none missing, the text tells a service whose credentials are filled in from one
  // that asks for none.
  if (missing.length > 0) return `Needs ${missing.map(({ label }) => label.toLowerCase()).join(", ")}`;
  return spec.credentials.length > 0 ? "Configured" : "Nothing to set up";
}
