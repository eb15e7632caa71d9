import { z } from 'zod'

// The page may not make code from text. Rules work without, but each try would be an error in its console.
z.config({ jitless: true })
