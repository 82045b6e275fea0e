import { askOnce } from "@quorvel/core/events/workerReply";
import { XmlError } from "@quorvel/core/guardedXml";
import { messageOf } from "@quorvel/core/messageOf";
import type { CreateKind } from "./createKinds";
import type { FaceVariant } from "./faces/faceSet";
import type { SourceFile } from "./source-files/imagePages";
import { CreateError, type LeftOutKind } from "./source-files/sourceFileLimits";
import { ZipError } from "./source-files/zipPackage";

export interface CreateRequest {
  readonly kind: CreateKind;
  /** Several for pictures alone. */
  readonly files: readonly SourceFile[];
  /** The addresses of the fonts for what the standard ones lack. */
  readonly fonts: Readonly<Record<FaceVariant, string>>;
}

export interface CreatedPdf {
  readonly bytes: Uint8Array;
  /** How much of the file is not in it. */
  readonly leftOut: ReadonlyMap<LeftOutKind, number>;
}

export type CreateReply = CreatedPdf | { readonly error: string; readonly isSentence: boolean };

/** Why a file was refused can be told as it is; other errors need a word on what failed. */
export function replyOf(error: unknown): CreateReply {
  const isSentence = [CreateError, ZipError, XmlError].some((kind) => error instanceof kind);
  return { error: messageOf(error), isSentence };
}

/** Makes a PDF beside the page's thread, which large files would hold up. Fails with a CreateError where the file is to blame. */
export async function createInBackground(request: CreateRequest, signal?: AbortSignal): Promise<CreatedPdf> {
  const worker = new Worker(new URL("./creatingWorker.ts", import.meta.url), {
    type: "module",
    name: "quorvel-create",
  });
  const reply = await askOnce<CreateReply>(worker, request, { failure: "The file could not be read.", signal });
  if ("bytes" in reply) return reply;
  throw reply.isSentence ? new CreateError(reply.error) : new Error(reply.error);
}
