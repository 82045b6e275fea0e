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
export {
  authHeaders,
  currentSignIn,
  onSignInChange,
  onSignOut,
  type SignIn,
  socketAddress,
  useSignIn,
} from "./signIns";
