/*
 * Shows who is signed in at a session server, or else a form to sign in. The form first asks the
 * server which ways it offers, then shows the password form and, where there is one, a button for
 * a provider. A password sign-in ends on this page with `welcome`; a provider takes the person off
 * the page, and start-up code finishes the job on return. The sign-in store decides which view is
 * shown, so neither view has to switch to the other.
 */
import { showToast } from "@app/state/app-store/toasts";
import { bumpHubVersion } from "@app/state/hubStore";
import { Button } from "@app/widgets/button/Button";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Notice } from "@app/widgets/notices";
import { useEffect, useState } from "react";
import { noteLeaving, welcome } from "./signInReturn";
import { type SignIn, useSignIn } from "./signIns";
import { type AuthConfig, fetchAuthConfig, oidcStartAddress, register, signIn, signOut } from "./signingIn";

/**
 * Applies to new accounts only, as hint and as the input's `minLength`; signing in sets no least
 * length.
 */
const LEAST_PASSWORD = 10;

interface SignInPanelProps {
  readonly server: string;
  readonly onSignedIn?: (signIn: SignIn) => void;
}

/** Signs the person in at a session server, or out. */
export function SignInPanel({ server, onSignedIn }: SignInPanelProps) {
  const current = useSignIn(server);
  const leave = async () => {
    // The local record goes before the request is sent, so the form appears at once, while the
    // toast waits for the server's answer or the time limit. A failed request doesn't reject.
    await signOut(server);
    showToast("Signed out.");
    bumpHubVersion();
  };
  // The key gives each server a form of its own. Without it, the former server's options and a
  // half-typed password would carry over to the next address.
  if (!current) return <SignInForm key={server} server={server} onSignedIn={onSignedIn} />;
  return (
    <div className="signed-in">
      <p>
        Signed in as <strong>{current.name || current.email}</strong>{" "}
        {current.name && <span className="quiet">{current.email}</span>}
      </p>
      <Button onClick={() => void leave()}>Sign out</Button>
    </div>
  );
}

function SignInForm({ server, onSignedIn }: SignInPanelProps) {
  /** Undefined while the server is asked. */
  const [config, setConfig] = useState<AuthConfig | null | undefined>(undefined);
  useEffect(() => {
    const asking = new AbortController();
    // An aborted request also resolves, with null. Without the check, the answer for a former
    // server could show the current one as not answering.
    void fetchAuthConfig(server, asking.signal).then((found) => asking.signal.aborted || setConfig(found));
    return () => asking.abort();
  }, [server]);

  if (config === undefined) return <p role="status">Checking the session server...</p>;
  if (!config) return <p role="status">The session server is not answering, so sign-in is not available.</p>;
  return (
    <div className="sign-in">
      {config.needsAccount && <Notice tone="info" text="This server needs you to sign in." />}
      <AccountForm server={server} canRegister={config.register} onSignedIn={onSignedIn} />
      {config.oidc && (
        <Button
          onClick={() => {
            // Must come before the page is left: on return, a code is redeemed only if this window
            // noted the same server.
            noteLeaving(server);
            location.assign(oidcStartAddress(server));
          }}
        >{`Sign in with ${config.oidc.label}`}</Button>
      )}
      {config.oidcMissing.length > 0 && (
        <p className="quiet">{`Quorvel sign-in still needs: ${config.oidcMissing.join(", ")}.`}</p>
      )}
    </div>
  );
}

function AccountForm({ server, canRegister, onSignedIn }: SignInPanelProps & { readonly canRegister: boolean }) {
  const [isNew, setIsNew] = useState(false);
  const [name, setName] = useState("");
  const [email, setEmail] = useState("");
  const [password, setPassword] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // The password is not trimmed, as spaces may belong to it: "  " counts as filled there, but not
  // as e-mail or name.
  const isFilled = email.trim() !== "" && password !== "" && !(isNew && name.trim() === "");

  const submit = async () => {
    // Stops a second submit while the first is still under way.
    if (isBusy || !isFilled) return;
    setError(null);
    setIsBusy(true);
    try {
      const address = email.trim();
      const signedIn = await (isNew
        ? register(server, address, name.trim(), password)
        : signIn(server, address, password));
      // Cleared on success only, so that after a refusal the person can correct what they typed.
      setPassword("");
      // The sign-in is stored already by now. The profile is set here, before `onSignedIn`, so
      // that the caller finds both in place.
      welcome(signedIn);
      onSignedIn?.(signedIn);
    } catch (problem) {
      setError((problem as Error).message);
    } finally {
      setIsBusy(false);
    }
  };
  return (
    <Form onSubmit={() => void submit()}>
      {isNew && (
        <Field label="Name">
          <input className="input" value={name} autoComplete="name" onChange={({ target }) => setName(target.value)} />
        </Field>
      )}
      <Field label="E-mail">
        <input
          className="input"
          type="email"
          value={email}
          autoComplete="email"
          onChange={({ target }) => setEmail(target.value)}
        />
      </Field>
      <Field label="Password" hint={isNew ? `At least ${LEAST_PASSWORD} characters` : undefined}>
        <input
          className="input"
          type="password"
          value={password}
          minLength={isNew ? LEAST_PASSWORD : undefined}
          autoComplete={isNew ? "new-password" : "current-password"}
          onChange={({ target }) => setPassword(target.value)}
        />
      </Field>
      {error && <Notice tone="error" text={error} />}
      <div className="answers">
        <Button submits disabled={!isFilled} busy={isBusy}>
          {isNew ? "Create account" : "Sign in"}
        </Button>
        {canRegister && (
          <Button kind="link" onClick={() => setIsNew(!isNew)}>
            {isNew ? "I have an account" : "New account"}
          </Button>
        )}
      </div>
    </Form>
  );
}
