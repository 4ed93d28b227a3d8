import { useState } from 'react'
import { Alert } from '../ui/Alert.tsx'

const MOST_PIXELS = 33_554_432

interface ImagePreviewProps {
  url: string
  alt: string
  tooLargeMessage: string
  className?: string
}

export function ImagePreview({ url, alt, tooLargeMessage, className }: ImagePreviewProps) {
  const [error, setError] = useState('')
  // The browser would hold up the page to draw what turns out to be too large.
  const [checked, setChecked] = useState(false)
  if (error) return <Alert>{error}</Alert>
  return (
    <img
      className={className}
      hidden={!checked}
      src={url}
      alt={alt}
      onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => {
        if (naturalWidth * naturalHeight > MOST_PIXELS) setError(tooLargeMessage)
        else setChecked(true)
      }}
      onError={() => setError('This image could not be decoded. Download it to open in another app.')}
    />
  )
}
