/*
 * Turns plain text into React nodes: the text around the links passes through `isolateLines`, and
 * the links become anchors.
 */
import type { ReactNode } from 'react'
import { isolateLines } from './isolate-lines.tsx'
import type { MailtoFields } from './mailto.ts'
import { RIGHT_TO_LEFT } from './text-direction.ts'
import { findTextLinks } from './text-links.ts'

interface LinkifiedText {
  text: string
  /** Opens the composer. Without it, email addresses aren't linked. */
  compose?(fields: MailtoFields): void
}

/** Returns plain text in which URLs and email addresses are links. */
export function linkifyText({ text, compose }: LinkifiedText): ReactNode[] {
  // Tested on the whole text, because a piece between two links may have no Hebrew letter of its
  // own.
  const isMixed = RIGHT_TO_LEFT.test(text)
  const nodes: ReactNode[] = []
  let position = 0
  for (const { start, end, href, mail } of findTextLinks(text)) {
    // The address isn't lost: `position` stays where it is, so the next slice includes it.
    if (mail && !compose) continue
    nodes.push(isolateLines(text.slice(position, start), isMixed))
    const onClick =
      mail &&
      ((event: { preventDefault(): void }) => {
        event.preventDefault()
        compose?.(mail)
      })
    const newTab = mail ? {} : { target: '_blank', rel: 'noopener noreferrer' }
    nodes.push(
      <a key={start} href={href} onClick={onClick} {...newTab}>
        {text.slice(start, end)}
      </a>,
    )
    position = end
  }
  return [...nodes, isolateLines(text.slice(position), isMixed)]
}
