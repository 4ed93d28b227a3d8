import './document-frame.css'

interface DocumentFrameProps {
  title: string
  document: string
}

/** A frame for an untrusted document. It has no permissions at all, so not even links work. */
export function DocumentFrame({ title, document }: DocumentFrameProps) {
  return <iframe className="document-frame" title={title} sandbox="" referrerPolicy="no-referrer" srcDoc={document} />
}
