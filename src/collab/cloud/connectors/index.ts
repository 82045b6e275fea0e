import type { CloudAccount, CloudServiceId } from "@app/model/hub/accounts";
import { notBuilt } from "@quorvel/core/notBuilt";
import type { CloudConnector } from "./cloudConnector";

export { type CloudConnector, type CloudEntry, HttpError } from "./cloudConnector";

/** The connector of a connected account. Fails with a sentence when there is none. */
export const connectorOf: (accountId: string) => Promise<CloudConnector> = notBuilt;

/** Null when the person gave it up. */
export const connectAccount: (service: CloudServiceId) => Promise<CloudAccount | null> = notBuilt;

export const disconnectAccount: (accountId: string) => Promise<void> = notBuilt;

/** Puts the sheets of a building model into a space of the library, and gives how many there were. */
export const importRevitSheets: (
  accountId: string,
  itemId: string,
  progress: (step: string) => void,
  space?: string,
) => Promise<number> = notBuilt;
