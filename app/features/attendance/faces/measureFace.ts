import * as faces from '@vladmandic/face-api'
import detector from '@vladmandic/face-api/model/tiny_face_detector_model-weights_manifest.json'
import detectorBytes from '@vladmandic/face-api/model/tiny_face_detector_model.bin?url'
import landmarks from '@vladmandic/face-api/model/face_landmark_68_model-weights_manifest.json'
import landmarkBytes from '@vladmandic/face-api/model/face_landmark_68_model.bin?url'
import features from '@vladmandic/face-api/model/face_recognition_model-weights_manifest.json'
import featureBytes from '@vladmandic/face-api/model/face_recognition_model.bin?url'
import { TransferError } from '~/app/frame/http'

const { nets, tf } = faces
/** Its types leave it out. */
const { setBackend } = tf as unknown as { setBackend(name: string): Promise<boolean> }

const read = async (
  net: { loadFromWeightMap(weights: ReturnType<typeof tf.io.decodeWeights>): void },
  [{ weights }]: { weights: object[] }[],
  address: string,
) => {
  const reply = await fetch(address)
  if (!reply.ok) throw new TransferError('network')
  net.loadFromWeightMap(
    tf.io.decodeWeights(await reply.arrayBuffer(), weights as Parameters<typeof tf.io.decodeWeights>[1]),
  )
}

const load = async () => {
  // Left to itself it waits for a part that the app doesn't have, where there is no WebGL.
  if (!(await setBackend('webgl'))) await setBackend('cpu')
  await Promise.all([
    read(nets.tinyFaceDetector, detector, detectorBytes),
    read(nets.faceLandmark68Net, landmarks, landmarkBytes),
    read(nets.faceRecognitionNet, features, featureBytes),
  ])
}

let ready: Promise<unknown> | undefined
/** Some megabytes, kept by the browser from then on. */
export const prepare = () =>
  (ready ??= load().catch(error => {
    ready = undefined
    throw error
  }))

/** People hold the phone close; the model finds faces that have room around them. */
const withRoom = (picture: HTMLCanvasElement, part: number) => {
  const side = Math.round(picture.width / part)
  const canvas = Object.assign(document.createElement('canvas'), { width: side, height: side })
  const pen = canvas.getContext('2d')!
  pen.fillStyle = '#777'
  pen.fillRect(0, 0, side, side)
  const at = (side - picture.width) / 2
  pen.drawImage(picture, at, at)
  return canvas
}

/** 128 numbers that lie close together for one person; undefined where the picture shows no face. */
export const measure = async (picture: HTMLCanvasElement) => {
  await prepare()
  for (const part of [0.7, 0.5]) {
    const found = await faces
      .detectSingleFace(
        withRoom(picture, part),
        new faces.TinyFaceDetectorOptions({ inputSize: 128, scoreThreshold: 0.4 }),
      )
      .withFaceLandmarks()
      .withFaceDescriptor()
    if (found) return Array.from(found.descriptor)
  }
}
