import { useState } from 'react'
import { Alert } from '../ui/Alert.tsx'

const MAX_PIXELS = 33_554_432

interface ImagePreviewProps {
  url: string
  alt: string
  tooLargeMessage: string
  className?: string
}

export function ImagePreview({ url, alt, tooLargeMessage, className }: ImagePreviewProps) {
  const [error, setError] = useState('')
  // Hidden until its size is known, because the browser would block the page while it renders a huge image.
  const [isChecked, setChecked] = useState(false)
  if (error) return <Alert>{error}</Alert>
  return (
    <img
      className={className}
      hidden={!isChecked}
      src={url}
      alt={alt}
      onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => {
        if (naturalWidth * naturalHeight > MAX_PIXELS) setError(tooLargeMessage)
        else setChecked(true)
      }}
      onError={() => setError('This image could not be decoded. Download it to open in another app.')}
    />
  )
}
