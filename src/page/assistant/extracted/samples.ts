const SAMPLE_RATE = 16_000;

/** What a voice message holds, as the speech model takes it: one channel, 16,000 samples a second. */
export async function decodeToPcm16k(bytes: Uint8Array): Promise<Float32Array> {
  // The decoder takes its bytes away, and brings them to the rate of its context.
  const decoded = await new OfflineAudioContext(1, 1, SAMPLE_RATE).decodeAudioData(bytes.slice().buffer);
  const mixer = new OfflineAudioContext(1, decoded.length, SAMPLE_RATE);
  const source = new AudioBufferSourceNode(mixer, { buffer: decoded });
  source.connect(mixer.destination);
  source.start();
  return (await mixer.startRendering()).getChannelData(0);
}
