# Tells Tarvexbrd that SketchUp is there, and takes in the models that it sends. Both sides meet in two small files in the
# temporary folder of the system.
require 'json'
require 'sketchup.rb'
require 'tmpdir'

module TarvexboardBridge
  SECONDS_BETWEEN_LOOKS = 2
  # Whoever started SketchUp for a model that was sent a moment ago still gets it.
  OLDEST_REQUEST_MS = 60_000

  class << self
    def start
      return if @timer
      @taken = nil
      look
      @timer = UI.start_timer(SECONDS_BETWEEN_LOOKS, true) { look }
    end

    def look
      tell_alive
      request = read_request
      return if request.nil? || request['requestId'] == @taken
      # First, so that a model which cannot be read is not tried again and again.
      @taken = request['requestId']
      return if now_ms - request['requestedAtMs'].to_i > OLDEST_REQUEST_MS
      take_in(request['path'].to_s)
    rescue StandardError => error
      puts "Tarvexbrd Bridge: #{error.message}"
    end

    private

    def take_in(path)
      return if Sketchup.active_model.import(path, false)
      UI.messagebox("Tarvexbrd: #{File.basename(path)} could not be imported. glTF needs SketchUp 2025 or newer.")
    end

    def tell_alive
      file = File.join(folder, 'tarvexboard_status.json')
      staging = "#{file}.tmp"
      File.write(staging, JSON.generate('status' => 'ok', 'heartbeatAtMs' => now_ms))
      File.rename(staging, file)
    end

    def read_request
      file = File.join(folder, 'tarvexboard_import.json')
      return nil unless File.file?(file)
      request = JSON.parse(File.read(file, encoding: 'UTF-8'))
      request.is_a?(Hash) && request['requestId'] ? request : nil
    end

    # The folder that Tarvexbrd looks in, which on Windows is named by these first.
    def folder
      windows = Sketchup.platform == :platform_win
      names = windows ? %w[TEMP TMP] : %w[TMPDIR TMP TEMP]
      ENV.values_at(*names).compact.find { |name| File.directory?(name) } || Dir.tmpdir
    end

    def now_ms
      (Time.now.to_f * 1000).to_i
    end
  end

  unless file_loaded?(__FILE__)
    start
    file_loaded(__FILE__)
  end
end
