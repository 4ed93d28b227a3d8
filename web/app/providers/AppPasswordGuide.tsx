/*
 * Renders the instructions for a provider id, or the general ones if the id has no entry.
 */
import { APP_PASSWORD_GUIDES, DEFAULT_GUIDE } from './app-password-guides.ts'

/** Explains which password a provider requires and where to create it. */
export function AppPasswordGuide({ provider = '', label }: { provider?: string; label: string }) {
  const { title, steps, link, warning } = APP_PASSWORD_GUIDES[provider] ?? DEFAULT_GUIDE
  // Each step's text is also its React key, so the steps within one guide must differ from each
  // other.
  return (
    <section className="app-password-guide" aria-label={`How to sign in to ${label}`}>
      <strong>{title}</strong>
      <ol>
        {steps.map((step) => (
          <li key={step}>{step}</li>
        ))}
      </ol>
      {link && (
        <a href={link.url} target="_blank" rel="noopener noreferrer">
          {link.text}
        </a>
      )}
      {warning && <p role="note">{warning}</p>}
    </section>
  )
}
