// The script that runs before the page's own: it puts the bridge object on the page's window.
import { connectHost } from "../platform/page/hostConnection";
import { makePageBridge } from "./pageBridge";

/** Given by the host around this script, so that nothing else in the page can read it. */
declare const QUORVEL_MESSAGE_KEY: string;

const bridge = makePageBridge(connectHost(QUORVEL_MESSAGE_KEY));
Object.defineProperty(window, "quorvelDesktop", { value: Object.freeze(bridge), enumerable: true });
