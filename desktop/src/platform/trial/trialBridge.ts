/*
 * Puts the host connection and the `trial:start` answer on `window`.
 */
import { connectHost } from "../page/hostConnection";

declare const QUORVEL_MESSAGE_KEY: string;

const host = connectHost(QUORVEL_MESSAGE_KEY);
Object.assign(window, { host, start: host.askAndWait("trial:start") });
