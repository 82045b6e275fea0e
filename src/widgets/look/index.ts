// The whole look of the interface. The start of the page imports it before any view.
import "./tokens.css";
import "./widgets.css";
