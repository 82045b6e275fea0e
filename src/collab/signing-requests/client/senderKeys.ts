import { keptSetting } from "@app/model/keptSetting";
import { isPlainObject } from "@quorvel/core/plainObject";
import { normaliseEmail } from "../../namesAndJoinCodes";
import { serverBase } from "../../server-sign-in/serverRequests";

/** Who sends drawings to be signed, and through which session server. */
export interface Sender {
  readonly server: string;
  readonly email: string;
}

const SENDER_KEY = /^[\w-]{43}$/;

const nameOf = ({ server, email }: Sender) => `${serverBase(server)}|${normaliseEmail(email)}`;

const keptKeys = keptSetting("quorvel-hub.senderKeys", (stored) => (isPlainObject(stored) ? stored : {}));

/** What proves to a server without accounts that the requests are this person's; null when they have none. */
export function senderKeyOf(sender: Sender): string | null {
  const keys = keptKeys.get();
  const key = Object.hasOwn(keys, nameOf(sender)) ? keys[nameOf(sender)] : null;
  return typeof key === "string" && SENDER_KEY.test(key) ? key : null;
}

/** False for what is no such key, and without an address. */
export function keepSenderKey(sender: Sender, key: unknown): boolean {
  if (typeof key !== "string" || !SENDER_KEY.test(key) || normaliseEmail(sender.email) === "") return false;
  keptKeys.set({ ...keptKeys.get(), [nameOf(sender)]: key });
  return true;
}
