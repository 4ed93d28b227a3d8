import { APP_PASSWORD_GUIDES, OTHER_GUIDE } from './app-password-guides.ts'

/** Tells which password a provider wants here, and where it is made. */
export function AppPasswordGuide({ provider = '', label }: { provider?: string; label: string }) {
  const { title, steps, link, warning } = APP_PASSWORD_GUIDES[provider] ?? OTHER_GUIDE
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
