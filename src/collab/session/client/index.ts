// What panels outside the session need stands in ./forPanels, which doesn't bring in the client.
export { LiveSessionClient } from "./LiveSessionClient";
export { currentLiveClient, type LiveView, liveStore, useLiveView } from "./liveStore";
