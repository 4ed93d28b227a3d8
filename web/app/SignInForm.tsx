import { type FormEvent, type Ref, useState } from 'react'
import type { PublicConfig, PublicServer } from '../../shared/accounts/session.ts'
import { isSecurePage } from '../lib/page-url.ts'
import { CheckField, Field } from '../ui/Field.tsx'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { type Connections, useConnections } from './connections.ts'
import { emailDomain } from './providers/provider-settings.ts'
import { savedBridge, useMailBridge } from './providers/use-mail-bridge.ts'
import { useOtherProvider } from './providers/use-other-provider.ts'
import { takeFocus } from './take-focus.ts'

const AppPasswordGuide = lazyComponent(
  () => import('./providers/AppPasswordGuide.tsx').then((part) => part.AppPasswordGuide),
  'Loading instructions...',
  { noPreload: true },
)
const BridgeSettingsForm = lazyComponent(
  () => import('./providers/BridgeSettingsForm.tsx').then((part) => part.BridgeSettingsForm),
  'Loading...',
  { noPreload: true },
)
const ProviderSettingsForm = lazyComponent(
  () => import('./providers/ProviderSettingsForm.tsx').then((part) => part.ProviderSettingsForm),
  'Loading...',
  { noPreload: true },
)

export function SignInForm({ connections }: { connections: Connections }) {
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

/** What one can sign in to beside the configured servers. */
const OTHER: PublicServer = {
  id: 'other',
  label: 'Other mail provider',
  password: true,
  oauth: false,
  appPassword: true,
  mailActions: true,
  drafts: true,
}
const BRIDGE: PublicServer = { ...OTHER, id: 'bridge', label: 'Proton Mail (Bridge)' }

function ServerForm({ connections, config }: ServerFormProps) {
  const { busy, form, browserSignIn, waiting } = useConnections(connections)
  const [chosen, setChosen] = useState(form.serverId)
  /** The domain whose bridge was left by hand for another way to its mail. */
  const [unbridged, setUnbridged] = useState('')
  const [username, setUsername] = useState(form.username)
  const [password, setPassword] = useState('')
  const [stay, setStay] = useState(true)
  const remember = stay && config.persistentSignIn
  const privateHosts = config.privateHosts === true
  const servers = [
    ...config.servers,
    ...(config.otherProvider ? [OTHER] : []),
    ...(config.otherProvider && config.localBridge ? [BRIDGE] : []),
  ]
  const bridge = useMailBridge(username)
  const other = useOtherProvider(username, {
    privateHosts,
    onPreset: setChosen,
    onBridge: servers.includes(BRIDGE) ? () => setChosen(BRIDGE.id) : undefined,
  })
  const server = serverFor(servers, chosen, unbridged === emailDomain(username) ? '' : username)
  if (!server) return <StatusLine>No mail servers are configured on this preview.</StatusLine>

  const provider = server === OTHER ? other.settings : server === BRIDGE ? bridge.settings : undefined
  const ready = server !== OTHER || other.reviewing
  // The sign-in ended while somebody was writing: the next words are none of a password.
  const ref = waiting ? undefined : takeFocus
  const signIn = async (event: FormEvent) => {
    event.preventDefault()
    if (!ready) return other.find()
    const serverId = server === BRIDGE ? OTHER.id : server.id
    await connections.signIn({ serverId, remember, username, password, ...(provider && { provider }) })
    setPassword('')
  }
  const signInWithBrowser = async () => {
    await connections.signInWithBrowser({ serverId: server.id, remember })
    setPassword('')
  }
  const chooseServer = (id: string) => {
    other.leave()
    setChosen(id)
    setUnbridged(id === OTHER.id ? emailDomain(username) : '')
    connections.clearSignInError()
  }

  const fields = (
    <>
      {config.unsupportedProviders.some(({ id }) => id === 'microsoft') && (
        <p className="provider-missing">
          Outlook, Hotmail and Microsoft 365 are not listed. They need Sign in with Microsoft, which Tavro does not have
          yet.
        </p>
      )}
      {server.appPassword && server !== OTHER && server !== BRIDGE && (
        <AppPasswordGuide provider={server.guide} label={server.label} />
      )}
      {server.password && <Username ref={ref} server={server} value={username} onChange={setUsername} />}
      {server === BRIDGE && <BridgeSettingsForm bridge={bridge} busy={busy} />}
      {server === OTHER && <ProviderSettingsForm provider={other} busy={busy} privateHosts={privateHosts} />}
      {server === OTHER && ready && <AppPasswordGuide provider={other.guide} label="your mail provider" />}
      {server.password && ready && <Password ref={ref} server={server} value={password} onChange={setPassword} />}
      {config.persistentSignIn && ready && (
        <CheckField
          label="Keep me signed in for 30 days"
          checked={stay}
          onChange={(event) => setStay(event.target.checked)}
        />
      )}
      {server.password && ready && (
        <button
          type="submit"
          disabled={busy || ((server === OTHER || server === BRIDGE) && !provider)}
          aria-busy={busy}
        >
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
          onClick={signInWithBrowser}
        >
          {server.password ? 'Sign in with your browser' : 'Continue to server sign-in'}
        </button>
      )}
    </>
  )
  return (
    <form onSubmit={signIn}>
      <ServerChoice servers={servers} server={server} desktop={config.desktop} onChange={chooseServer} />
      {browserSignIn ? <BrowserWait onCancel={() => connections.cancelBrowserSignIn()} /> : fields}
    </form>
  )
}

function serverFor(servers: PublicServer[], chosen: string, username: string): PublicServer | undefined {
  // A mailbox that was signed in to with settings of its own has an id that is in no list.
  const wanted = chosen.startsWith('custom-') ? OTHER.id : chosen
  const server = servers.find(({ id }) => id === wanted) ?? servers[0]
  const hasBridge = server === OTHER && servers.includes(BRIDGE) && savedBridge(emailDomain(username)) !== undefined
  return hasBridge ? BRIDGE : server
}

/** The mail server's own page is open elsewhere. */
function BrowserWait({ onCancel }: { onCancel(): void }) {
  return (
    <>
      <StatusLine busy>Finish signing in in your browser. Tavro will open your mailbox here.</StatusLine>
      <button type="button" onClick={onCancel}>
        Cancel browser sign-in
      </button>
    </>
  )
}

interface ServerChoiceProps {
  servers: PublicServer[]
  server: PublicServer
  /** The desktop application lets its user name more of them. */
  desktop: boolean
  onChange(id: string): void
}

function ServerChoice({ servers, server, desktop, onChange }: ServerChoiceProps) {
  if (servers.length === 1) {
    return (
      <p className="signin-server">
        <span>Mail server</span>
        <strong>{server.label}</strong>
        {desktop && <a href="/desktop/setup">Change</a>}
      </p>
    )
  }
  return (
    <>
      <Field label="Mail server">
        <select value={server.id} onChange={(event) => onChange(event.target.value)}>
          {servers.map(({ id, label }) => (
            <option key={id} value={id}>
              {label}
            </option>
          ))}
        </select>
      </Field>
      {desktop && <a href="/desktop/setup">Add your own mail server</a>}
    </>
  )
}

interface CredentialProps {
  ref?: Ref<HTMLInputElement>
  server: PublicServer
  value: string
  onChange(value: string): void
}

function Username({ ref, server, value, onChange }: CredentialProps) {
  return (
    <Field label={server.appPassword ? 'Email address' : 'Email or username'}>
      <input
        ref={ref}
        type={server === OTHER || server === BRIDGE ? 'email' : 'text'}
        name="username"
        autoComplete="username"
        autoCapitalize="none"
        inputMode="email"
        spellCheck={false}
        required
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </Field>
  )
}

function Password({ ref, server, value, onChange }: CredentialProps) {
  const label = server === BRIDGE ? 'Bridge password' : server.appPassword ? 'App password' : 'Password'
  return (
    <Field label={label}>
      <input
        ref={ref}
        type="password"
        name="password"
        autoComplete="current-password"
        required
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </Field>
  )
}

function submitLabel({ mailActions, drafts }: PublicServer): string {
  if (mailActions) return 'Connect mailbox'
  return drafts ? 'Connect for drafts' : 'Connect read-only'
}
