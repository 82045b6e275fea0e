export { EngineNotice } from "./EngineNotice";
export { StylePanelBody } from "./StylePanelBody";
