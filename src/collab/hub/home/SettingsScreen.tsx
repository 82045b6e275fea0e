/*
 * Shows and stores the person's profile, the session server, the sign-in, the use of the library
 * and the status sets. The profile form keeps typed text apart from the stored values until it is
 * saved, typing ends or the screen is left. Each of these ways goes through the same storing step,
 * which passes over a faulty address. The server field, the test services and the sign-in appear
 * only where servers can be reached.
 */
import "../../server-sign-in/sessionServer.css";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { useHubStore } from "@app/state/hubStore";
import { reachesServers } from "@app/state/reachesServers";
import { useKeepWhenTypingEnds } from "@app/state/textEditing";
import { Button } from "@app/widgets/button/Button";
import { CheckRow } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Notice } from "@app/widgets/notices";
import { useEffect, useEffectEvent, useState } from "react";
import { setProfile, setSessionServer, setTestServices } from "../../hubSettings";
import { library } from "../../library/store/opened";
import { isEmailAddress, normaliseEmail } from "../../namesAndJoinCodes";
import { SignInPanel } from "../../server-sign-in/SignInPanel";
import { useSignIn } from "../../server-sign-in/signIns";
import { HubSection, Screen } from "../shared/Screen";
import { sizeText } from "../shared/sizeText";
import { StatusSets } from "./StatusSets";

/** Who the person is, which server they work with, and what their markups can be marked as. */
export function SettingsScreen() {
  const { settings, memoryOnly } = useHubStore((hub) => hub);
  const hasServer = reachesServers();
  return (
    <Screen title="Settings">
      {memoryOnly && (
        <Notice
          tone="warn"
          text="This browser refused local storage, so the library lasts only until the page is closed."
        />
      )}
      <ProfileForm hasServer={hasServer} />
      {hasServer && (
        <>
          <CheckRow
            label="Offer test services for accounts that are not set up"
            value={settings.testServices}
            onChange={setTestServices}
          />
          <HubSection title="Sign-in">
            <div className="settings-form session-server">
              <SignInPanel server={settings.sessionServer} />
            </div>
          </HubSection>
        </>
      )}
      <LibraryUsage />
      <StatusSets />
    </Screen>
  );
}

const BAD_EMAIL = "That e-mail address does not look right.";

/**
 * The order matters, because the URL constructor throws on text that cannot be parsed. The
 * protocol includes its colon. "localhost:8080" is refused: it parses, but with "localhost:" as
 * its protocol.
 */
const isServerAddress = (text: string) => URL.canParse(text) && /^https?:$/.test(new URL(text).protocol);

/** A field's text: what was typed, until something else is stored. Signing in names the person, whatever they had typed. */
function useTypedOver(stored: string): readonly [text: string, type: (text: string) => void] {
  // Each typed text remembers the stored value it was typed over. With "Ann" stored and "C" typed,
  // the field shows "C". Once "Cat" is stored, the remembered "Ann" no longer matches and the
  // field shows "Cat", without an effect to reset it.
  const [typed, setTyped] = useState({ text: stored, over: stored });
  return [typed.over === stored ? typed.text : stored, (text) => setTyped({ text, over: stored })];
}

function ProfileForm({ hasServer }: { readonly hasServer: boolean }) {
  const { profile, settings } = useHubStore((hub) => hub);
  const signIn = useSignIn(settings.sessionServer);
  const [name, setName] = useTypedOver(profile.name);
  const [email, setEmail] = useTypedOver(profile.email);
  const [server, setServer] = useTypedOver(settings.sessionServer);
  // The address of a sign-in outranks the typed one, and the field is read-only meanwhile.
  const shownEmail = signIn?.email ?? email;
  // An empty field is no fault, so an address can be removed.
  const isBadEmail = shownEmail.trim() !== "" && !isEmailAddress(shownEmail);
  const isBadServer = server.trim() !== "" && !isServerAddress(server.trim());
  const fault = (isBadEmail && BAD_EMAIL) || (isBadServer && "That server address does not look right.") || null;
  const tellSaved = () => (fault ? showToast(fault, "error") : showToast("Settings saved."));
  // Stores what is sound and leaves the rest: with "Anna" and "anna@" typed, the name is stored
  // and the address stays as it was. A faulty server address is skipped likewise.
  const store = () => {
    setProfile({ name: name.trim(), email: isBadEmail ? profile.email : normaliseEmail(shownEmail) });
    if (hasServer && !isBadServer) setSessionServer(server);
  };
  // The Save button is stricter than leaving: one fault and nothing is stored, since the person is
  // still here to correct it.
  const save = () => {
    if (!fault) store();
    tellSaved();
  };
  // Compared in the trimmed or normalised form, so that blanks around the name alone do not count
  // as a change.
  const isTyped =
    name.trim() !== profile.name ||
    normaliseEmail(email) !== normaliseEmail(profile.email) ||
    server !== settings.sessionServer;
  // Takes the storing step alone, which shows no toast of its own.
  useKeepWhenTypingEnds(isTyped, store);
  // Who goes on without "Save" wants what they typed all the same.
  const leave = useEffectEvent(() => {
    if (!isTyped) return;
    store();
    tellSaved();
  });
  // The empty list makes the cleanup run when the form goes away and not after each render. As an
  // effect event, leave still sees the text of the latest render.
  useEffect(() => () => leave(), []);
  return (
    <Form className="settings-form" onSubmit={save} noValidate>
      <Field label="Your name">
        <input className="input" value={name} autoComplete="name" onChange={({ target }) => setName(target.value)} />
      </Field>
      <Field label="E-mail" error={isBadEmail ? BAD_EMAIL : null}>
        <input
          className="input"
          type="email"
          value={shownEmail}
          autoComplete="email"
          readOnly={signIn !== null}
          title={signIn ? "From your sign-in" : undefined}
          onChange={({ target }) => setEmail(target.value)}
        />
      </Field>
      {hasServer && (
        <Field
          label="Session server"
          error={isBadServer ? "Enter an address that begins with https:// or http://." : null}
        >
          <input
            className="input"
            value={server}
            spellCheck={false}
            autoComplete="off"
            onChange={({ target }) => setServer(target.value)}
          />
        </Field>
      )}
      <Button kind="primary" submits>
        Save
      </Button>
    </Form>
  );
}

function LibraryUsage() {
  // Null while the figures are first awaited and after a failure; the line then reads just
  // "Library:".
  const [usage, setUsage] = useState<{ readonly files: number; readonly bytes: number } | null>(null);
  const version = useHubStore((hub) => hub.version);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version tells that the library has changed
  useEffect(() => {
    library()
      .usage()
      .then(setUsage, () => setUsage(null));
  }, [version]);
  const text = usage ? `Library: ${countText(usage.files, "file")}, ${sizeText(usage.bytes)}.` : "Library:";
  return <p className="quiet">{text}</p>;
}
