/*
 * Tells the user why the text of a message is incomplete or unreadable, and offers what can be
 * done about it. Flags on the message become sentences, and without any nothing is rendered. The
 * loading state and its actions come from the mail store. Once the larger preview has been loaded
 * and is still truncated, only the download remains.
 */
import type { MailMessage } from '../../api/message.ts'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useMail } from '../use-mail.ts'
import { DownloadOriginalButton } from './DownloadOriginalButton.tsx'
import { MessageBar } from './MessageBar.tsx'

/** Explains what is missing from the body, and offers to load the rest. */
export function BodyNotice({ message }: { message: MailMessage }) {
  const loading = useMail((mail) => mail.bodyLoading)
  const error = useMail((mail) => mail.bodyError)
  const expand = useMail((mail) => mail.expandMessage)
  const cancel = useMail((mail) => mail.cancelBodyLoad)
  const { truncated, expandedPreview, incompleteBody, encodingProblem } = message
  const problems = [
    truncated && (expandedPreview ? BEYOND_PREVIEW : 'This is a shortened preview of a long message.'),
    incompleteBody && 'Some message sections could not be loaded.',
    encodingProblem && 'Some characters could not be decoded correctly.',
    isEncrypted(message) && ENCRYPTED,
  ].filter(Boolean)
  // The hooks have to stay above this return, because React needs the same hooks in every render.
  if (!problems.length) return null

  return (
    <>
      <MessageBar>
        <p>{problems.join(' ')}</p>
        {truncated && !expandedPreview && (
          <button type="button" onClick={loading ? cancel : expand}>
            {loading ? 'Cancel loading' : 'Load more of this message'}
          </button>
        )}
        <DownloadOriginalButton key={message.id} id={message.id} />
      </MessageBar>
      <StatusLine busy={loading} error={error}>
        {loading && 'Loading more of this message…'}
      </StatusLine>
    </>
  )
}

/** Whether the content is in a single S/MIME or OpenPGP file, for which Tavro has no key. */
function isEncrypted({ html, body, files }: MailMessage): boolean {
  // Any readable content rules this out, even if such a file is attached. A file without a media
  // type is tested as an empty string, which does not match.
  return !html && body.length === 0 && files.some(({ mediaType = '' }) => ENCRYPTED_TYPE.test(mediaType))
}
/**
 * Matches `application/x-pkcs7-mime` but not `application/pkcs7-signature`, which accompanies a
 * readable body.
 */
const ENCRYPTED_TYPE = /^application\/(?:(?:x-)?pkcs7-mime|pgp-encrypted)$/i

/**
 * Mentions signatures because S/MIME also uses `pkcs7-mime` for signed messages whose text is
 * wrapped inside the signature.
 */
const ENCRYPTED =
  'This message is encrypted, or signed in a way that Tavro cannot read. Download it and open it in a mail program that has your key.'
const BEYOND_PREVIEW = 'This message exceeds the larger preview limit. Download the original to read everything.'
