/*
 * Passes the page's messages to one host that lasts as long as the worker does.
 */
import { SigningHost } from "./signingHost";
import type { SigningWorkerRequest } from "./signingMessages";

const host = new SigningHost((reply, transfer = []) => postMessage(reply, { transfer }));

addEventListener("message", ({ data }: MessageEvent<SigningWorkerRequest>) => void host.answer(data));
