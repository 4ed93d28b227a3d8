/*
 * Provides the server choice and the two credential inputs of the sign-in form. All are
 * controlled: the form owns the values and gets each change through `onChange`. Labels depend on
 * the chosen server, so that they name the kind of address or password it expects.
 */
import type { KeyboardEvent, Ref } from 'react'
import type { PublicServer } from '../../shared/accounts/session.ts'
import { Field } from '../ui/Field.tsx'
import { MAIL_BRIDGE } from './sign-in-servers.ts'

interface ServerChoiceProps {
  servers: PublicServer[]
  server: PublicServer
  /** Users of the desktop app can add more servers. */
  desktop: boolean
  /**
   * Gets the ID of the server; the caller has to look up the server itself.
   */
  onChange(id: string): void
}

export function ServerChoice({ servers, server, desktop, onChange }: ServerChoiceProps) {
  // A single server is shown as plain text, so `onChange` is never called in this case.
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
  /**
   * Lets the form decide whether an input takes part in its focus handling; without a ref the
   * input is left alone.
   */
  ref?: Ref<HTMLInputElement>
  server: PublicServer
  value: string
  onChange(value: string): void
}

interface UsernameProps extends CredentialProps {
  /** If it changed while somebody types, browsers would move the cursor. */
  type: 'email' | 'text'
  onKeyDown?: (event: KeyboardEvent<HTMLInputElement>) => void
}

/**
 * The input mode is always email, so phones offer a keyboard with @ even where `type` is text and
 * a plain username is allowed.
 */
export function Username({ ref, server, type, value, onChange, onKeyDown }: UsernameProps) {
  return (
    <Field label={server.needsAddress ? 'Email address' : 'Email or username'}>
      <input
        ref={ref}
        type={type}
        name="username"
        autoComplete="username"
        autoCapitalize="none"
        autoCorrect="off"
        inputMode="email"
        spellCheck={false}
        required
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={onKeyDown}
      />
    </Field>
  )
}

export function Password({ ref, server, value, onChange }: CredentialProps) {
  // The bridge is tested first, so its label wins even if it also asks for an app password. It is
  // compared by identity, so `server` has to be the constant itself and not a copy.
  const label = server === MAIL_BRIDGE ? 'Bridge password' : server.appPassword ? 'App password' : 'Password'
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
