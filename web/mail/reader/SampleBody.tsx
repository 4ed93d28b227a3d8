/*
 * Renders the text of a sample message from its paragraphs, with an optional signature and an
 * expandable block of earlier messages. The texts may contain strong tags, which are turned into
 * elements and never inserted as HTML.
 */
import { type ReactNode, useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { Icon } from '../../ui/Icon.tsx'

/** The body of a message in the sample mailbox. */
export function SampleBody({ message: { from, body, sign, thread } }: { message: MailMessage }) {
  return (
    <div className="live-body">
      {thread && <EarlierMessages from={from} />}
      {body.map((paragraph) => (
        <p key={paragraph}>
          <StrongText>{paragraph}</StrongText>
        </p>
      ))}
      {sign && <p className="signoff">{sign}</p>}
    </div>
  )
}

/**
 * The toggle shows the first entry as a teaser and its label says 2 as fixed text, so adding an
 * entry here means changing that label too.
 */
const EARLIER = ['That sounds lovely, count me in.', 'Tell me when you know more, and I will bring what is missing.']

function EarlierMessages({ from }: { from: string }) {
  // Starts collapsed. The full texts are rendered only while it is open.
  const [open, setOpen] = useState(false)
  return (
    <section className="conversation-panel">
      <button type="button" className="conversation-toggle" aria-expanded={open} onClick={() => setOpen(!open)}>
        <strong>2 earlier messages</strong>
        <span>{EARLIER[0]}</span>
        <time>Yesterday</time>
        <Icon name={open ? 'chevron-up' : 'chevron-down'} />
      </button>
      {open && (
        <blockquote className="conversation-note">
          <strong>You to {from}</strong>
          {EARLIER.map((paragraph) => (
            <p key={paragraph}>{paragraph}</p>
          ))}
        </blockquote>
      )}
    </section>
  )
}

/** Renders the `<strong>` tags in a text. */
function StrongText({ children }: { children: string }): ReactNode {
  // Splitting at opening and closing tags alternates plain and strong pieces. "Meet at noon today"
  // with a strong "noon" gives "Meet at ", "noon" and " today", and index 1 is strong. A text that
  // begins with a tag yields an empty first piece, so the odd indexes still hold the strong ones.
  // Tags must be paired and not nested.
  const pieces = children.split(/<\/?strong>/)
  // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a fixed text
  return pieces.map((piece, index) => (index % 2 ? <strong key={index}>{piece}</strong> : piece))
}
