export { RemoteSigningPage } from "./RemoteSigningPage";
