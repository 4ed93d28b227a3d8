import type { ReactNode } from 'react'
import type { MailtoFields } from './mailto.ts'
import { findTextLinks } from './text-links.ts'

interface LinkifiedText {
  text: string
  /** Opens a new message. Mail addresses are no links without it. */
  compose?(fields: MailtoFields): void
}

/** Plain text with its web and mail addresses made into links. */
export function linkifyText({ text, compose }: LinkifiedText): ReactNode[] {
  const pieces: ReactNode[] = []
  let done = 0
  for (const { start, end, href, mail } of findTextLinks(text)) {
    if (mail && !compose) continue
    pieces.push(text.slice(done, start))
    const write =
      mail &&
      ((event: { preventDefault(): void }) => {
        event.preventDefault()
        compose?.(mail)
      })
    const elsewhere = mail ? {} : { target: '_blank', rel: 'noopener noreferrer' }
    pieces.push(
      <a key={start} href={href} onClick={write} {...elsewhere}>
        {text.slice(start, end)}
      </a>,
    )
    done = end
  }
  return [...pieces, text.slice(done)]
}
