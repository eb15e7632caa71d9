/** The picture of a GIF's frames that goes along for the companion, who can't watch the GIF: the person never sees it. */
export const GIF_FRAMES_NAME = 'gif-frames.jpg'
