import { type FormEvent, useLayoutEffect, useRef, useState } from 'react'
import type { PublicConfig, PublicServer } from '../../shared/session.ts'
import { isSecurePage } from '../lib/page-address.ts'
import { CheckField, Field } from '../ui/Field.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { type Connections, useConnections } from './connections.ts'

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

function ServerForm({ connections, config }: ServerFormProps) {
  const { busy, form } = useConnections(connections)
  const [chosen, setChosen] = useState(form.serverId)
  const [username, setUsername] = useState(form.username)
  const [password, setPassword] = useState('')
  const [stay, setStay] = useState(true)
  const remember = stay && config.persistentSignIn
  const server = config.servers.find(({ id }) => id === chosen) ?? config.servers[0]
  if (!server) return <StatusLine>No mail servers are configured on this preview.</StatusLine>

  const signIn = async (event: FormEvent) => {
    event.preventDefault()
    await connections.signIn({ serverId: server.id, remember, username, password })
    setPassword('')
  }
  const signInWithBrowser = async () => {
    await connections.signInWithBrowser({ serverId: server.id, remember })
    setPassword('')
  }
  const chooseServer = (id: string) => {
    setChosen(id)
    connections.clearSignInError()
  }

  return (
    <form onSubmit={signIn}>
      <ServerChoice servers={config.servers} server={server} onChange={chooseServer} />
      {config.unsupportedProviders.some(({ id }) => id === 'microsoft') && (
        <p className="provider-missing">
          Outlook, Hotmail and Microsoft 365 are not listed. They need Sign in with Microsoft, which Tavro does not have
          yet.
        </p>
      )}
      {server.password && (
        <Credentials
          server={server}
          username={username}
          password={password}
          onUsername={setUsername}
          onPassword={setPassword}
        />
      )}
      {config.persistentSignIn && (
        <CheckField
          label="Keep me signed in for 30 days"
          checked={stay}
          onChange={(event) => setStay(event.target.checked)}
        />
      )}
      {server.password && (
        <button type="submit" disabled={busy} aria-busy={busy}>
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
    </form>
  )
}

interface ServerChoiceProps {
  servers: PublicServer[]
  server: PublicServer
  onChange(id: string): void
}

function ServerChoice({ servers, server, onChange }: ServerChoiceProps) {
  if (servers.length === 1) {
    return (
      <p className="signin-server">
        <span>Mail server</span>
        <strong>{server.label}</strong>
      </p>
    )
  }
  return (
    <Field label="Mail server">
      <select value={server.id} onChange={(event) => onChange(event.target.value)}>
        {servers.map(({ id, label }) => (
          <option key={id} value={id}>
            {label}
          </option>
        ))}
      </select>
    </Field>
  )
}

interface CredentialsProps {
  server: PublicServer
  username: string
  password: string
  onUsername(username: string): void
  onPassword(password: string): void
}

function Credentials({ server, username, password, onUsername, onPassword }: CredentialsProps) {
  const name = useRef<HTMLInputElement>(null)
  const secret = useRef<HTMLInputElement>(null)

  useLayoutEffect(() => {
    // The fields come late, after the list of servers; somebody may be elsewhere by then.
    const waiting = document.activeElement === document.body || document.activeElement instanceof HTMLDialogElement
    const first = name.current?.value ? secret.current : name.current
    if (waiting) first?.focus()
  }, [])

  return (
    <>
      <Field label={server.appPassword ? 'Email address' : 'Email or username'}>
        <input
          ref={name}
          name="username"
          autoComplete="username"
          autoCapitalize="none"
          inputMode="email"
          spellCheck={false}
          required
          value={username}
          onChange={(event) => onUsername(event.target.value)}
        />
      </Field>
      <Field label={server.appPassword ? 'App password' : 'Password'}>
        <input
          ref={secret}
          type="password"
          name="password"
          autoComplete="current-password"
          required
          value={password}
          onChange={(event) => onPassword(event.target.value)}
        />
      </Field>
    </>
  )
}

function submitLabel({ mailActions, drafts }: PublicServer): string {
  if (mailActions) return 'Connect mailbox'
  return drafts ? 'Connect for drafts' : 'Connect read-only'
}
