// The views stand in files of their own: ./SignInPanel and ./SessionServerSettings.
export {
  askServer,
  readAnswer,
  readJsonAnswer,
  type ServerAnswer,
  ServerRefusalError,
  ServerUnreachableError,
  serverBase,
} from "./serverRequests";
export { authHeaders, currentSignIn, onSignIn, type SignIn, socketAddress, useSignIn } from "./signIns";
