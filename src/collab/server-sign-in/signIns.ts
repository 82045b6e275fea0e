import { keptSetting } from "@app/model/keptSetting";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import { isPlainObject } from "@quorvel/core/plainObject";
import { normaliseEmail } from "../namesAndJoinCodes";
import { serverBase } from "./serverRequests";

/** How the person is known to one session server. */
export interface SignIn {
  readonly token: string;
  readonly email: string;
  readonly name: string;
  /** The date as the server wrote it. */
  readonly expires: string;
  /** "password", or the label of the provider that vouched for the person. */
  readonly via: string;
}

interface SignIns {
  /** By the server's address. */
  readonly signIns: ReadonlyMap<string, SignIn>;
}

const kept = keptSetting("quorvel-hub.signin", (stored) => {
  const entries = isPlainObject(stored) ? Object.entries(stored) : [];
  return Object.fromEntries(entries.filter((entry): entry is [string, SignIn] => isSignIn(entry[1])));
});

const signInStore = new Store<SignIns>({ signIns: new Map(Object.entries(kept.get())) });
// Whoever signs out in one window is signed out in all of them, and for good.
kept.onSetElsewhere((signIns) => signInStore.set({ signIns: new Map(Object.entries(signIns)) }));

function isSignIn(value: unknown): value is SignIn {
  return (
    isPlainObject(value) &&
    [value.token, value.email, value.name, value.expires, value.via].every((member) => typeof member === "string") &&
    value.token !== ""
  );
}

/** Null takes the record away. */
export function keepSignIn(server: string, signIn: SignIn | null): void {
  const signIns = new Map(signInStore.get().signIns);
  if (signIn) signIns.set(serverBase(server), signIn);
  else signIns.delete(serverBase(server));
  kept.set(Object.fromEntries(signIns));
  signInStore.set({ signIns });
}

/** Tells of each sign-in and sign-out. Returns the function that removes the listener. */
export const onSignInChange = signInStore.subscribe;

/**
 * Tells when the person signs out of this server, or somebody else signs in: whoever uses the browser next must not go on
 * in their name. `unsigned` is the address that they gave when they were not signed in.
 */
export function onSignOut(server: string, listener: () => void, unsigned?: string): () => void {
  const personNow = () => normaliseEmail(currentSignIn(server)?.email ?? "");
  let person = personNow();
  return onSignInChange(() => {
    const now = personNow();
    const before = person || (now && unsigned);
    person = now;
    if (before && now !== before) listener();
  });
}

/** Null when nobody is signed in there, or no longer. */
export function currentSignIn(server: string): SignIn | null {
  const signIn = signInStore.get().signIns.get(serverBase(server));
  return signIn && Date.parse(signIn.expires) > Date.now() ? signIn : null;
}

export function useSignIn(server: string): SignIn | null {
  return useStore(signInStore, () => currentSignIn(server));
}

/** What every request to a session server carries, so that it knows the person. */
export function authHeaders(server: string, userEmail?: string): Readonly<Record<string, string>> {
  const signIn = currentSignIn(server);
  if (signIn) return { Authorization: `Bearer ${signIn.token}` };
  return userEmail ? { "X-Quorvel-User": userEmail } : {};
}

/** Sockets can't carry headers, so that a sign-in stands in their address. */
export function socketAddress(server: string, path = "/ws"): string {
  const address = serverBase(server).replace(/^http/, "ws") + path;
  const signIn = currentSignIn(server);
  return signIn ? `${address}?token=${encodeURIComponent(signIn.token)}` : address;
}
