import './document-frame.css'

interface DocumentFrameProps {
  title: string
  document: string
}

/** A foreign document that may do nothing at all, not even follow its own links. */
export function DocumentFrame({ title, document }: DocumentFrameProps) {
  return <iframe className="document-frame" title={title} sandbox="" referrerPolicy="no-referrer" srcDoc={document} />
}
