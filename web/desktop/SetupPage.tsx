/*
 * Lets users choose a mail server or provider and sends the choice to the desktop app. `SetupPage`
 * loads the settings and can retry, while `SetupForm` holds the choice, the address and the error.
 * A single string, `kind`, says which tile is selected: one of two constants or the id of a
 * featured provider. On submit it becomes either an address or a provider id for the `configure`
 * call, and a successful answer names the page to open, which `nextPage` checks first.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { callDesktopApp } from '../lib/desktop-shell.ts'
import { Alert } from '../ui/Alert.tsx'
import { BrandLockup } from '../ui/BrandLockup.tsx'
import { Field } from '../ui/Field.tsx'
import { Form } from '../ui/Form.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import './setup.css'

/**
 * Featured providers get a tile of their own. The others share the "More providers" tile and its
 * list.
 */
interface Provider {
  id: string
  label: string
  featured: boolean
}

interface DesktopSettings {
  address: string
  servers?: { label: string; address: string }[]
  providers: Provider[]
  /**
   * If this is missing, a saved address counts as a sign that the app was set up before. An
   * explicit false hides the link back even if there is an address.
   */
  started?: boolean
  rememberAvailable: boolean
}

/**
 * These share one value range with the provider ids in `kind`, so no provider may have the id
 * `own` or `more`.
 */
const OWN_SERVER = 'own'
const MORE_PROVIDERS = 'more'
const LOADING_MESSAGE = 'Loading saved connection...'
const LOAD_ERROR = 'Settings could not load. Try again.'
const EMAIL_ADDRESS_ERROR = 'Enter the address of your mail server, not your email address.'

/**
 * Keyed by provider id. A provider without an entry gets a tile with its name alone.
 */
const DETAILS: Record<string, string> = { other: 'Any IMAP and SMTP host', bridge: 'Through Proton Bridge' }
/**
 * Replaces the general note about app passwords for providers where that advice doesn't fit.
 */
const NOTES: Record<string, string> = {
  other:
    'Tavro looks up your provider’s mail servers from your email address. You can check them, or type them in, on the next screen. A mail server on your home or office network can be chosen there.',
  bridge:
    'Proton Mail works with mail apps only through Proton Bridge, which must be running on this computer. The next screen asks for the Bridge password and for the certificate that Proton Bridge exports.',
}

/** The first page of the desktop app, where users choose their mail server or provider. */
export function SetupPage() {
  // Null until loading succeeds. The change also switches the key of `SetupForm`, which mounts it
  // anew: its state takes initial values from the settings, and React reads those only on mount.
  const [settings, setSettings] = useState<DesktopSettings | null>(null)
  const [failed, setFailed] = useState(false)
  const load = useCallback(async () => {
    // Hides the error during a retry, which also brings back the loading message.
    setFailed(false)
    const { ok, data } = await callDesktopApp<DesktopSettings>('settings')
    // A successful response still has to contain an address, even an empty one. Anything else is
    // treated as a failed load and offers the retry.
    if (ok && typeof data?.address === 'string') setSettings(data)
    else setFailed(true)
  }, [])
  // `void` discards the promise, as an effect may return nothing but a cleanup function.
  useEffect(() => void load(), [load])
  return (
    <main className="setup scroller">
      <BrandLockup />
      <h1>Connect your mail</h1>
      <p className="note">Step 1 of 2. Choose where your mail lives, then sign in on the next screen.</p>
      <SetupForm key={settings ? 'loaded' : 'waiting'} settings={settings} />
      {failed && (
        <Alert onRetry={load} retryLabel="Retry settings">
          {LOAD_ERROR}
        </Alert>
      )}
      <footer>
        <StatusLine busy={!settings && !failed}>
          {settings ? storageNote(settings) : !failed && LOADING_MESSAGE}
        </StatusLine>
        {settings && (settings.started ?? settings.address !== '') && <a href="/">Back to Tavro</a>}
      </footer>
    </main>
  )
}

/** Disabled until the settings are loaded. */
function SetupForm({ settings }: { settings: DesktopSettings | null }) {
  // Entries without a text id and label are dropped here, so the tiles, the list and the notes can
  // rely on both.
  const providers = (settings?.providers ?? []).filter(
    ({ id, label }) => typeof id === 'string' && typeof label === 'string',
  )
  const otherProviders = providers.filter(({ featured }) => !featured)
  const [kind, setKind] = useState(OWN_SERVER)
  // Kept apart from `kind`, so the entry chosen in the list is still there after switching to
  // another tile and back.
  const [listedId, setListedId] = useState(otherProviders[0]?.id ?? '')
  const [address, setAddress] = useState(settings?.address ?? '')
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const field = useRef<HTMLInputElement>(null)
  // The provider to describe and to send. For the own server this is just the constant, and it
  // isn't used.
  const providerId = kind === MORE_PROVIDERS ? listedId : kind

  const submit = async () => {
    // Ignores another submit while a request is running, so that two choices can't be configured
    // at once.
    if (busy) return
    if (kind === OWN_SERVER && isEmailAddress(address)) return setError(EMAIL_ADDRESS_ERROR)
    setBusy(true)
    setError('')
    const choice = kind === OWN_SERVER ? { address: withScheme(address) } : { provider: providerId }
    const { ok, data } = await callDesktopApp<{ next?: unknown; message?: string }>('configure', choice)
    // `busy` stays true on success, which keeps the button disabled while the browser opens the
    // next page.
    if (ok) return location.assign(nextPage(data?.next))
    // `||` also replaces an empty message, which would otherwise show no alert at all.
    setError(data?.message || 'The server could not be configured.')
    setBusy(false)
  }
  const selectServer = (serverAddress: string) => {
    setKind(OWN_SERVER)
    // The server buttons are outside the form, so its `onChange` doesn't clear the error for them.
    setError('')
    setAddress(serverAddress)
    // The address field exists only while the own server is selected. Waiting for the next frame
    // gives React time to render it, and `?.` covers the case that it isn't there.
    requestAnimationFrame(() => field.current?.focus())
  }
  return (
    <>
      <Form onSubmit={submit} onChange={() => setError('')}>
        <KindChoice providers={providers} selectedKind={kind} disabled={!settings} onChoose={setKind} />
        {kind === OWN_SERVER && (
          <>
            <Field label="Mail server address">
              <input
                ref={field}
                type="text"
                inputMode="url"
                autoCapitalize="off"
                autoComplete="url"
                spellCheck={false}
                required
                disabled={!settings}
                maxLength={2048}
                placeholder="https://mail.example.com"
                value={address}
                onChange={({ target }) => setAddress(target.value)}
              />
            </Field>
            <p className="note">For example mail.example.com. Tavro works with Stalwart mail servers.</p>
          </>
        )}
        {kind === MORE_PROVIDERS && (
          <Field label="Provider">
            <select value={listedId} onChange={({ target }) => setListedId(target.value)}>
              {otherProviders.map(({ id, label }) => (
                <option key={id} value={id}>
                  {label}
                </option>
              ))}
            </select>
          </Field>
        )}
        {kind !== OWN_SERVER && <p className="note">{providerNote(providerId, providers)}</p>}
        {error && <Alert>{error}</Alert>}
        <button type="submit" disabled={busy || !settings} aria-busy={busy}>
          Continue to sign in
        </button>
      </Form>
      <p className="note">
        Outlook, Hotmail and Microsoft 365 are not listed. They need Sign in with Microsoft, which Tavro does not have
        yet.
      </p>
      {settings?.servers && settings.servers.length > 0 && (
        <ConfiguredServers servers={settings.servers} onChoose={selectServer} />
      )}
    </>
  )
}

interface KindChoiceProps {
  providers: Provider[]
  selectedKind: string
  /**
   * Disables the whole fieldset, and with it every radio button inside.
   */
  disabled: boolean
  onChoose(kind: string): void
}

function KindChoice({ providers, selectedKind, disabled, onChoose }: KindChoiceProps) {
  // If all providers are featured, this is empty and the "More providers" tile is left out.
  const otherProviders = providers.filter(({ featured }) => !featured)
  return (
    <fieldset className="setup-kinds" disabled={disabled}>
      <legend>Kind of mailbox</legend>
      <Tile
        name="My own mail server"
        detail="Stalwart, or another JMAP server"
        wide
        checked={selectedKind === OWN_SERVER}
        onChoose={() => onChoose(OWN_SERVER)}
      />
      {providers
        .filter(({ featured }) => featured)
        .map(({ id, label }) => (
          <Tile
            key={id}
            name={label}
            detail={DETAILS[id]}
            checked={selectedKind === id}
            onChoose={() => onChoose(id)}
          />
        ))}
      {otherProviders.length > 0 && (
        <Tile
          name="More providers"
          detail={joinNames(otherProviders)}
          wide
          checked={selectedKind === MORE_PROVIDERS}
          onChoose={() => onChoose(MORE_PROVIDERS)}
        />
      )}
    </fieldset>
  )
}

interface ConfiguredServersProps {
  servers: { label: string; address: string }[]
  onChoose(address: string): void
}

/**
 * A click only fills in the address, and the user still has to submit it. The address is the React
 * key, so it should occur once in the list.
 */
function ConfiguredServers({ servers, onChoose }: ConfiguredServersProps) {
  return (
    <section className="setup-servers" aria-label="Configured mail servers">
      <h2>Your mail servers</h2>
      {servers.map(({ label, address }) => (
        <button key={address} type="button" className="card" onClick={() => onChoose(address)}>
          <strong>{label}</strong>
          <small>{address}</small>
        </button>
      ))}
      <p className="note">Adding a server keeps the others and their saved sign-ins.</p>
    </section>
  )
}

interface TileProps {
  name: string
  detail?: string
  wide?: boolean
  checked: boolean
  onChoose(): void
}

/**
 * The label wraps a native radio button, and the shared name `kind` makes the tiles one group for
 * the keyboard. `checked` comes from the parent, so a tile has no state of its own.
 */
function Tile({ name, detail, wide = false, checked, onChoose }: TileProps) {
  return (
    <label className={wide ? 'setup-tile wide' : 'setup-tile'}>
      <input type="radio" name="kind" checked={checked} onChange={onChoose} />
      <strong>{name}</strong>
      {detail && <small>{detail}</small>}
    </label>
  )
}

function storageNote({ rememberAvailable }: DesktopSettings): string {
  return rememberAvailable
    ? 'Saved sign-ins are locked with this computer’s key store.'
    : 'This computer’s key store is unavailable, so sign-ins last for this session only.'
}

/** Adds `https://` if the input has no scheme. */
function withScheme(input: string): string {
  return input.includes('://') ? input : `https://${input.trim()}`
}

/** As a URL, it would be a host name with a user name. */
function isEmailAddress(input: string): boolean {
  return /^[^/@]+@[^/@]+$/.test(input.trim())
}

/** Entries of the same provider differ only in a suffix in parentheses, which is removed. */
function joinNames(providers: Provider[]): string {
  // "Zoho Mail" and "Zoho Mail (paid organization)" both become "Zoho Mail", and the set keeps the
  // first of them in its place.
  return [...new Set(providers.map(({ label }) => label.replace(/\s*\([^)]*\)$/, '')))].join(', ')
}

function providerNote(id: string, providers: Provider[]): string {
  // The fallback still gives a readable sentence if the id isn't in the list: "your mail address".
  const label = providers.find((provider) => provider.id === id)?.label ?? 'mail'
  return NOTES[id] ?? `Sign in with your ${label} address and an app password. The next screen shows how to create one.`
}

/**
 * Returns the address of the next page. Anything but a relative address within the app is replaced with the sign-in
 * page.
 */
export function nextPage(next: unknown): string {
  // The `?` must follow the first slash directly, which excludes `//host`. The query can't contain
  // `:`, `/` or `#`, and `$` without the `m` flag matches only at the very end.
  return typeof next === 'string' && /^\/\?[\w=&%-]+$/.test(next) ? next : '/?connect=1'
}
