export { layOutPlaces } from "./places";
export * from "./records";
export * from "./requests";
export { requestWatch, useSentRequests } from "./requestWatch";
export { keepSenderKey, type Sender } from "./senderKeys";
