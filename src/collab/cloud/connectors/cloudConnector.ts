import type { CloudServiceId } from "@app/model/hub/accounts";

/** Browses, reads and writes files in an outside document store, or in a folder of this computer. */
export interface CloudConnector {
  readonly service: CloudServiceId;
  /** Null is the top, here and in `list`. */
  canWriteAt(folderId: string | null): boolean;
  /** Folders first, then by name. */
  list(folderId: string | null): Promise<readonly CloudEntry[]>;
  read(fileId: string): Promise<Uint8Array>;
  /** Gives the entry as the service wrote it, which may have another name. It replaces no file. */
  write(folderId: string | null, name: string, bytes: Uint8Array): Promise<CloudEntry>;
}

export interface CloudEntry {
  /** In a form of the connector's own. */
  readonly id: string;
  readonly name: string;
  readonly kind: "folder" | "file";
  readonly size?: number;
  /** An ISO 8601 text. */
  readonly modified?: string;
}

const REASONS: Readonly<Record<number, string>> = {
  401: "sign-in expired, connect the account again",
  403: "access denied",
  404: "not found",
  429: "too many requests, try again shortly",
};
const MAX_DETAIL = 160;

/** An outside service refused a request. The message is for the person. */
export class HttpError extends Error {
  override readonly name = "HttpError";

  constructor(
    /** As people know it: "Box". */
    readonly service: string,
    readonly status: number,
    detail = "",
  ) {
    const reason = REASONS[status] ?? `request failed (${status})`;
    super(`${service}: ${reason}${detail ? ` - ${detail.slice(0, MAX_DETAIL)}` : ""}`);
  }
}
