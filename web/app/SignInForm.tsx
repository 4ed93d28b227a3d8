/*
 * Collects what is needed to sign in, for listed servers, for other providers whose settings are
 * looked up, and for a local mail bridge. The outer component waits for the configuration, then
 * the inner form combines the user's choice and the typed address into one `server`, from which
 * the visible fields follow. Submitting either starts a lookup or signs in with the password;
 * servers with OAuth get a separate button that continues in the browser. The typed values live in
 * the inner form, while progress and the remember choice are in the shared state.
 */
import { type FormEvent, type KeyboardEvent, useState } from 'react'
import type { PublicConfig, PublicServer } from '../../shared/accounts/session.ts'
import { isSecurePage } from '../lib/page-url.ts'
import { CheckField } from '../ui/Field.tsx'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { type Connections, useConnections } from './connections.ts'
import { focusEmptyField } from './focus-empty-field.ts'
import { emailDomain } from './providers/provider-settings.ts'
import { useMailBridge } from './providers/use-mail-bridge.ts'
import { useOtherProvider } from './providers/use-other-provider.ts'
import { Password, ServerChoice, Username } from './SignInFields.tsx'
import { cancelBrowserSignIn, signIn, signInWithBrowser } from './sign-in.ts'
import { findServer, isCustom, MAIL_BRIDGE, OTHER_PROVIDER } from './sign-in-servers.ts'

const AppPasswordGuide = lazyComponent(
  () => import('./providers/AppPasswordGuide.tsx').then((module) => module.AppPasswordGuide),
  'Loading instructions...',
  { noPreload: true },
)
const BridgeSettingsForm = lazyComponent(
  () => import('./providers/BridgeSettingsForm.tsx').then((module) => module.BridgeSettingsForm),
  'Loading...',
  { noPreload: true },
)
const ProviderSettingsForm = lazyComponent(
  () => import('./providers/ProviderSettingsForm.tsx').then((module) => module.ProviderSettingsForm),
  'Loading...',
  { noPreload: true },
)

export function SignInForm({ connections }: { connections: Connections }) {
  // Configuration and failure are independent: if a configuration is present and a later load
  // failed, the form stays usable and the retry button appears below it.
  const { adding, config, configFailed } = useConnections(connections)
  return (
    <>
      <p className="signin-intro">
        {adding ? 'Keep your other mailboxes signed in while adding this one.' : 'Sign in with your mail account.'}
      </p>
      {adding && (
        <button type="button" className="link" onClick={() => connections.stopAdding()}>
          {adding === 'settings' ? 'Back to settings' : 'Back to connections'}
        </button>
      )}
      {!isSecurePage() && (
        <p className="connection-note">
          This LAN preview is for sample mail. Account sign-in needs the HTTPS deployment.
          <br />
          Sample mail is available without signing in.
        </p>
      )}
      {isSecurePage() && config && <ServerForm connections={connections} config={config} />}
      {isSecurePage() && !config && !configFailed && <StatusLine busy>Loading connection settings...</StatusLine>}
      {isSecurePage() && configFailed && (
        <button type="button" onClick={() => connections.loadConfig()}>
          Retry connection settings
        </button>
      )}
    </>
  )
}

interface ServerFormProps {
  connections: Connections
  config: PublicConfig
}

function ServerForm({ connections, config }: ServerFormProps) {
  const { busy, form, isRemembered, browserSignIn } = useConnections(connections)
  // The values of `form` are read on the first render only. A later change takes effect because
  // the dialog gives this form a new key.
  const [selectedId, setSelectedId] = useState(form.serverId)
  /** The domain for which the user chose another provider than the saved mail bridge. */
  const [nonBridgeDomain, setNonBridgeDomain] = useState('')
  const [username, setUsername] = useState(form.username)
  const [password, setPassword] = useState('')
  // The stored choice counts only if the server permits persistent sign-in. Otherwise the checkbox
  // is hidden, and a choice made earlier must not be sent.
  const remember = isRemembered && config.persistentSignIn
  const privateHosts = config.privateHosts === true
  // The bridge needs both flags, because it is submitted under the ID of the other provider.
  const servers = [
    ...config.servers,
    ...(config.otherProvider ? [OTHER_PROVIDER] : []),
    ...(config.otherProvider && config.localBridge ? [MAIL_BRIDGE] : []),
  ]
  // Both hooks run for every server, since hooks can't depend on a condition. Their settings are
  // used only if `server` is the matching entry.
  const bridge = useMailBridge(username)
  // A lookup can change the selection by itself, either to a listed server or to the bridge. The
  // bridge callback is left out where that entry isn't offered.
  const other = useOtherProvider(username, {
    privateHosts,
    onPreset: setSelectedId,
    onBridge: servers.includes(MAIL_BRIDGE) ? () => setSelectedId(MAIL_BRIDGE.id) : undefined,
  })
  const server = findServer(servers, selectedId, nonBridgeDomain === emailDomain(username) ? '' : username)
  if (!server) return <StatusLine>No mail servers are configured on this preview.</StatusLine>

  // Listed servers have no `provider`, as their ID is enough. For the two custom entries it may
  // still be undefined, which disables the submit button.
  const provider = server === OTHER_PROVIDER ? other.settings : server === MAIL_BRIDGE ? bridge.settings : undefined
  // For another provider, the password field, the checkbox and the submit button appear only once
  // its settings are being reviewed.
  const isReady = server !== OTHER_PROVIDER || other.isReviewing
  // After an interruption the fields get no ref, so the form doesn't move the focus.
  const ref = form.isInterruption ? undefined : focusEmptyField
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // Before the settings are under review, submitting starts the lookup and sends no credentials.
    if (!isReady) return other.find()
    // The bridge exists as an entry of its own only in this form. It is sent as the other
    // provider, together with the bridge settings.
    const serverId = server === MAIL_BRIDGE ? OTHER_PROVIDER.id : server.id
    await signIn(connections, { serverId, remember, username, password, ...(provider && { provider }) })
    // Another attempt needs the password again, while the username is kept.
    setPassword('')
  }
  const openSignInPage = async () => {
    await signInWithBrowser(connections, { serverId: server.id, remember })
    setPassword('')
  }
  // Cancels the lookup so that its result can't replace what the user has just chosen. Choosing
  // the other provider records the current domain, and choosing anything else clears it, so the
  // address counts again. An error from the previous server no longer applies.
  const chooseServer = (id: string) => {
    other.cancelLookup()
    setSelectedId(id)
    setNonBridgeDomain(id === OTHER_PROVIDER.id ? emailDomain(username) : '')
    connections.clearSignInError()
  }

  // The input type of the username is derived from the selection with an empty address. It
  // therefore changes when the user picks a server, but not when the typed address leads to a
  // different one. The Tab handler is attached only if there are provider settings, as these add
  // fields between address and password.
  const fields = (
    <>
      {config.unsupportedProviders.some(({ id }) => id === 'microsoft') && (
        <p className="provider-missing">
          Outlook, Hotmail and Microsoft 365 are not listed. They need Sign in with Microsoft, which Tavro does not have
          yet.
        </p>
      )}
      {server.appPassword && !isCustom(server) && <AppPasswordGuide provider={server.guide} label={server.label} />}
      {server.password && (
        <Username
          ref={ref}
          server={server}
          type={isCustom(findServer(servers, selectedId, '')) ? 'email' : 'text'}
          value={username}
          onChange={setUsername}
          onKeyDown={provider && goToPassword}
        />
      )}
      {server === MAIL_BRIDGE && <BridgeSettingsForm bridge={bridge} busy={busy} />}
      {server === OTHER_PROVIDER && <ProviderSettingsForm provider={other} busy={busy} privateHosts={privateHosts} />}
      {server === OTHER_PROVIDER && isReady && <AppPasswordGuide provider={other.guide} label="your mail provider" />}
      {server.password && isReady && <Password ref={ref} server={server} value={password} onChange={setPassword} />}
      {config.persistentSignIn && isReady && (
        <CheckField
          label="Keep me signed in for 30 days"
          checked={isRemembered}
          onChange={(event) => connections.set({ isRemembered: event.target.checked })}
        />
      )}
      {server.password && isReady && (
        <button type="submit" disabled={busy || (isCustom(server) && !provider)} aria-busy={busy}>
          {busy ? 'Connecting…' : submitLabel(server)}
        </button>
      )}
      {server.password && !server.appPassword && (
        <p className="connection-note">
          Use your regular mail password. Only accounts with two-step sign-in need an app password.
        </p>
      )}
      {server.password && server.oauth && <p className="signin-or">or</p>}
      {server.oauth && (
        <button
          type="button"
          className={server.password ? 'button' : 'primary'}
          disabled={busy}
          onClick={openSignInPage}
        >
          {server.password ? 'Sign in with your browser' : 'Continue to server sign-in'}
        </button>
      )}
    </>
  )
  // While the browser sign-in is open, the fields are unmounted. Their values are kept in this
  // component, so the username is still there after cancelling.
  return (
    <form onSubmit={submit}>
      <ServerChoice servers={servers} server={server} desktop={config.desktop} onChange={chooseServer} />
      {browserSignIn ? <BrowserSignInStatus onCancel={() => cancelBrowserSignIn(connections)} /> : fields}
    </form>
  )
}

/**
 * Most people press Tab after their address and type their password, which would replace the name of the mail server
 * between the two fields.
 */
function goToPassword(event: KeyboardEvent<HTMLInputElement>): void {
  // Shift+Tab goes backwards and must keep working as usual.
  if (event.key !== 'Tab' || event.shiftKey) return
  // Without this, the browser would also move the focus itself, on to the field after the
  // password.
  event.preventDefault()
  event.currentTarget.form?.querySelector<HTMLInputElement>('[name="password"]')?.focus()
}

/** Shown while the mail server's sign-in page is open in the user's browser. */
function BrowserSignInStatus({ onCancel }: { onCancel(): void }) {
  return (
    <>
      <StatusLine busy>Finish signing in in your browser. Tavro will open your mailbox here.</StatusLine>
      <button type="button" onClick={onCancel}>
        Cancel browser sign-in
      </button>
    </>
  )
}

/**
 * The strongest ability decides: a server with mail actions gets the general label whether or not
 * it has drafts. With drafts alone it is "Connect for drafts", and with neither it is read-only.
 */
function submitLabel({ mailActions, drafts }: PublicServer): string {
  if (mailActions) return 'Connect mailbox'
  return drafts ? 'Connect for drafts' : 'Connect read-only'
}
