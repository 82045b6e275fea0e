import type { SigningWorkerRequest } from "./messages";
import { SigningHost } from "./signingHost";

const host = new SigningHost((reply, transfer = []) => postMessage(reply, { transfer }));

addEventListener("message", ({ data }: MessageEvent<SigningWorkerRequest>) => void host.answer(data));
