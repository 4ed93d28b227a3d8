/*
 * Shows a sign-in form in a modal dialog above a decorative background, with uncontrolled fields
 * and a submit handler that only keeps the browser from loading a new page, so nothing that is
 * typed gets sent.
 */
import { BrandLockup } from '../BrandLockup.tsx'

export function SignIn() {
  return (
    <>
      <div className="signin-ground" aria-hidden />
      <dialog
        ref={(dialog) => {
          // React passes null when the dialog is removed, and may call this again after a render,
          // when the dialog is already open. `showModal` puts it in the browser's top layer, above
          // the background element, without any `z-index`.
          if (dialog && !dialog.open) dialog.showModal()
        }}
        className="connection-dialog scroller signin-page"
      >
        <header>
          <BrandLockup />
          <h1>Connect your mailbox</h1>
        </header>
        <form onSubmit={(event) => event.preventDefault()}>
          <p className="signin-intro">Sign in with your mail account.</p>
          <label className="field">
            <span>Mail server</span>
            <select>
              <option>Corvane Mail</option>
            </select>
          </label>
          <label className="field">
            <span>Email or username</span>
            <input type="text" />
          </label>
          <label className="field">
            <span>Password</span>
            <input type="password" />
          </label>
          <label className="check-field">
            <input type="checkbox" defaultChecked />
            Keep me signed in for 30 days
          </label>
          <button type="submit">Connect mailbox</button>
          <span className="signin-or">or</span>
          <button type="button">Sign in with your browser</button>
        </form>
        <footer>
          <img src="./brand/corvane-works-white.png" width="32" height="20" alt="" />
          Made by Corvane Works
        </footer>
      </dialog>
    </>
  )
}
