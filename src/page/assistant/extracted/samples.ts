import { SPEECH_RATE } from '../../../shared/bridge/assistant.ts';

/** What a voice message holds, as the speech model takes it: in one channel. */
export async function decodeToPcm16k(bytes: Uint8Array): Promise<Float32Array> {
  // The decoder takes its bytes away, and brings them to the rate of its context.
  const decoded = await new OfflineAudioContext(1, 1, SPEECH_RATE).decodeAudioData(bytes.slice().buffer);
  const mixer = new OfflineAudioContext(1, decoded.length, SPEECH_RATE);
  const source = new AudioBufferSourceNode(mixer, { buffer: decoded });
  source.connect(mixer.destination);
  source.start();
  return (await mixer.startRendering()).getChannelData(0);
}
